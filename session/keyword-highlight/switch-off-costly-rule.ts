/*
 * Switches off the rules with a costly pattern and, only if one was still enabled, shows an alert
 * about it.
 */
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import type { TerminalKeywordHighlightRule } from './keyword-highlight-settings.ts';
import { switchOffRules } from './stored-rules.host.ts';

/** Tells the user, once for all terminals. */
export async function switchOffCostlyRule({ pattern, note }: TerminalKeywordHighlightRule): Promise<void> {
  if (!(await switchOffRules(pattern))) return;
  // An empty note also falls back to the pattern, so the message has a name to show.
  await platform().alerts.show({
    title: i18n.t('settings:highlights.switchedOffTitle'),
    message: i18n.t('settings:highlights.switchedOff', { name: note || pattern }),
    buttons: [{ id: 'close', label: i18n.t('common:actions.close'), role: 'cancel' }],
    dismissible: true,
  });
}

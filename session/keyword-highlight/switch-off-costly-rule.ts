import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { updateTerminalPreferences } from '#session/terminal-preferences/terminal-preferences.ts';
import type { TerminalKeywordHighlightRule } from './keyword-highlight-settings.ts';

/** Tells the user, once for all terminals. */
export async function switchOffCostlyRule({ pattern, note }: TerminalKeywordHighlightRule): Promise<void> {
  let isSwitchedOff = false;
  await updateTerminalPreferences(({ keywordHighlight }) => {
    const rules = keywordHighlight.rules.map((rule) => {
      if (!rule.enabled || rule.pattern !== pattern) return rule;
      isSwitchedOff = true;
      return { ...rule, enabled: false };
    });
    return isSwitchedOff ? { keywordHighlight: { ...keywordHighlight, rules } } : {};
  });
  if (!isSwitchedOff) return;
  await platform().alerts.show({
    title: i18n.t('settings:highlights.switchedOffTitle'),
    message: i18n.t('settings:highlights.switchedOff', { name: note || pattern }),
    buttons: [{ id: 'close', label: i18n.t('common:actions.close'), role: 'cancel' }],
    dismissible: true,
  });
}

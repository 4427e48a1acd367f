import type { SystemdAction } from '#contract/ssh/systemd.ts';
import { i18n } from '#core/localization/i18n.ts';
import { confirm } from '#ui/alerts/confirm.ts';

/** Asks before something stops, now or at the next start of the server. */
export async function confirmServiceAction(action: SystemdAction, unit: string): Promise<boolean> {
  if (action === 'start' || action === 'enable') return true;
  const verb = i18n.t(`tools:systemd.actions.${action === 'disable' ? 'disableVerb' : action}`);
  return confirm({
    title: i18n.t('tools:systemd.confirmationTitle', { action: verb }),
    message: i18n.t('tools:systemd.confirmationDescription', { action: verb, unit }),
    confirmLabel: verb,
    isDestructive: action !== 'restart',
  });
}

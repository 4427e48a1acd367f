import type { SystemdAction } from '#contract/ssh/systemd.ts';
import { i18n } from '#core/localization/i18n.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';

/** Asks before something stops, now or at the next start of the server. */
export async function confirmServiceAction(action: SystemdAction, unit: string): Promise<boolean> {
  if (action === 'start' || action === 'enable') return true;
  const verb = i18n.t(`tools:systemd.actions.${action === 'disable' ? 'disableVerb' : action}`);
  const message = [i18n.t('tools:systemd.confirmationDescription', { action: verb, unit })];
  if (action !== 'restart' && /^(sshd?|dropbear)\b/.test(unit))
    message.push(i18n.t('tools:systemd.lockOutWarning'));
  return confirmAction({
    title: i18n.t('tools:systemd.confirmationTitle', { action: verb }),
    message: message.join('\n\n'),
    confirmLabel: verb,
    isDestructive: action !== 'restart',
  });
}

import type { ProcessDetail, ProcessSummary } from '#contract/ssh/processes.ts';
import { i18n } from '#core/localization/i18n.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';

/** Says what the user may lose with the process. */
export function confirmSignal(
  signal: 'TERM' | 'KILL',
  { name, pid, user }: ProcessSummary,
  detail: ProcessDetail | null,
): Promise<boolean> {
  const isKill = signal === 'KILL';
  const count = detail?.descendantCount ?? 0;
  const warnings = [
    i18n.t(`tools:processes.confirm.${isKill ? 'killDescription' : 'terminateDescription'}`, { name, pid }),
    count > 0 && i18n.t('tools:processes.confirm.childrenWarning', { count }),
    (user === 'root' || /sshd/i.test(name)) && i18n.t('tools:processes.confirm.systemWarning'),
  ];
  return confirmAction({
    title: i18n.t(`tools:processes.confirm.${isKill ? 'killTitle' : 'terminateTitle'}`),
    message: warnings.filter(Boolean).join('\n\n'),
    confirmLabel: i18n.t(`tools:processes.actions.${isKill ? 'kill' : 'terminate'}`),
  });
}

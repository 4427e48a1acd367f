import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { clearSessionHistories, deleteSessionHistory } from '#session/recent-connections.host.ts';
import type { SessionHistory } from '#session/record-recent-connection.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';
import { toast } from '#ui/controls/toast.tsx';

export const confirmClearHistory = (): Promise<void> =>
  confirm({
    title: i18n.t('sessions:confirmations.clearTitle'),
    message: i18n.t('sessions:confirmations.clearDescription'),
    confirmLabel: i18n.t('sessions:actions.clear'),
    run: clearSessionHistories,
  });

export const confirmDeleteHistory = ({ id, title }: SessionHistory): Promise<void> =>
  confirm({
    title: i18n.t('sessions:confirmations.deleteTitle'),
    message: i18n.t('sessions:confirmations.deleteDescription', { name: title }),
    confirmLabel: i18n.t('common:actions.delete'),
    run: () => deleteSessionHistory(id),
  });

interface Question {
  title: string;
  message: string;
  confirmLabel: string;
  run: () => Promise<void>;
}

async function confirm({ run, ...question }: Question): Promise<void> {
  if (!(await confirmAction(question))) return;
  try {
    await run();
  } catch (error) {
    toast.error(translateError(error));
  }
}

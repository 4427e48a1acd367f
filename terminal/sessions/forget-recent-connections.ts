import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { clearSessionHistories, deleteSessionHistory } from '#session/recent-connections.host.ts';
import type { SessionHistory } from '#session/record-recent-connection.ts';
import { toast } from '#ui/controls/toast.tsx';

export const confirmClearHistory = (): Promise<void> =>
  confirm({
    title: i18n.t('sessions:confirmations.clearTitle'),
    message: i18n.t('sessions:confirmations.clearDescription'),
    label: i18n.t('sessions:actions.clear'),
    run: clearSessionHistories,
  });

export const confirmDeleteHistory = ({ id, title }: SessionHistory): Promise<void> =>
  confirm({
    title: i18n.t('sessions:confirmations.deleteTitle'),
    message: i18n.t('sessions:confirmations.deleteDescription', { name: title }),
    label: i18n.t('common:actions.delete'),
    run: () => deleteSessionHistory(id),
  });

interface Question {
  title: string;
  message: string;
  label: string;
  run: () => Promise<void>;
}

async function confirm({ title, message, label, run }: Question): Promise<void> {
  const choice = await platform().alerts.show({
    title,
    message,
    buttons: [
      { id: 'cancel', label: i18n.t('common:actions.cancel'), role: 'cancel' },
      { id: 'confirm', label, role: 'destructive' },
    ],
    dismissible: true,
  });
  if (choice !== 'confirm') return;
  try {
    await run();
  } catch (error) {
    toast.error(translateError(error));
  }
}

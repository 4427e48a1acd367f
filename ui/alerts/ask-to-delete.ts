import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { showFailure } from './show-failure.ts';

interface Deletion {
  title: string;
  message: string;
  /** Stands above the reason when it can't be done. */
  failureTitle: string;
  run: () => Promise<unknown>;
}

export async function askToDelete({ title, message, failureTitle, run }: Deletion): Promise<void> {
  const choice = await platform().alerts.show({
    title,
    message,
    buttons: [
      { id: 'cancel', label: i18n.t('common:actions.cancel'), role: 'cancel' },
      { id: 'delete', label: i18n.t('common:actions.delete'), role: 'destructive' },
    ],
    dismissible: true,
  });
  if (choice !== 'delete') return;
  try {
    await run();
  } catch (error) {
    await showFailure(failureTitle, error);
  }
}

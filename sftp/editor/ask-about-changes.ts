import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';

export async function askToDiscard(): Promise<boolean> {
  const choice = await platform().alerts.show({
    title: i18n.t('sftp:editor.discardTitle'),
    message: i18n.t('sftp:editor.discardDescription'),
    buttons: [
      { id: 'keep', label: i18n.t('sftp:editor.continueEditing'), role: 'cancel' },
      { id: 'discard', label: i18n.t('sftp:editor.discard'), role: 'destructive' },
    ],
    dismissible: true,
  });
  return choice === 'discard';
}

/** Somebody else has changed the file since it was opened. */
export const askToReplace = (name: string): Promise<boolean> =>
  confirmAction({
    title: i18n.t('sftp:editor.changedTitle'),
    message: i18n.t('sftp:editor.changedDescription', { name }),
    confirmLabel: i18n.t('sftp:editor.replace'),
  });

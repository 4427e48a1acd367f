import { i18n } from '#core/localization/i18n.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';

export const askToDiscard = (): Promise<boolean> =>
  confirmAction({
    title: i18n.t('sftp:editor.discardTitle'),
    message: i18n.t('sftp:editor.discardDescription'),
    confirmLabel: i18n.t('sftp:editor.discard'),
    cancelLabel: i18n.t('sftp:editor.continueEditing'),
  });

/** Somebody else has changed the file since it was opened. */
export const askToReplace = (name: string): Promise<boolean> =>
  confirmAction({
    title: i18n.t('sftp:editor.changedTitle'),
    message: i18n.t('sftp:editor.changedDescription', { name }),
    confirmLabel: i18n.t('sftp:editor.replace'),
  });

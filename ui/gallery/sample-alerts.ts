import { i18n } from '#core/localization/i18n.ts';
import { alertQueue } from '#ui/controls/alert-queue.ts';
import { toast } from '#ui/controls/toast.tsx';
import { longName } from './sample-texts.ts';

export async function askToDelete(): Promise<void> {
  const answer = await alertQueue.show({
    title: i18n.t('networkProxies:deleteTitle'),
    message: i18n.t('networkProxies:deleteConfirm', { name: longName }),
    buttons: [
      { id: 'cancel', label: i18n.t('common:actions.cancel'), role: 'cancel' },
      { id: 'delete', label: i18n.t('common:actions.delete'), role: 'destructive' },
    ],
    dismissible: true,
  });
  toast.message(`Answer: ${answer}`);
}

/** Must be answered. */
export async function askHostKey(): Promise<void> {
  await alertQueue.show({
    title: i18n.t('hosts:form.restrictedShell'),
    message: `SHA256:2uE7rVnG3nEXyTq7qUFoWvXo3QbTPmX2Jq0Yk3vJ1Rk\n${i18n.t('hosts:form.restrictedShellDesc')}`,
    buttons: [
      { id: 'once', label: i18n.t('common:actions.continue'), role: 'default' },
      { id: 'trust', label: i18n.t('common:actions.remove'), role: 'destructive' },
      { id: 'cancel', label: i18n.t('common:actions.cancel'), role: 'cancel' },
    ],
    dismissible: false,
  });
}

export async function askMigration(): Promise<void> {
  await alertQueue.show({
    title: i18n.t('storageMigration:title'),
    message: i18n.t('storageMigration:description'),
    buttons: [
      { id: 'later', label: i18n.t('storageMigration:later'), role: 'cancel' },
      { id: 'sync', label: i18n.t('storageMigration:openSync'), role: 'default' },
    ],
    dismissible: false,
  });
}

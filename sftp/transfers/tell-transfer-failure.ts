import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { SFTPTransferCancelledError } from '#session/sftp-transfer.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { toast } from '#ui/controls/toast.tsx';

let isAlertOpen = false;

/** What the user has cancelled needs no words. Elsewhere in the app, a failure must not stand in the way. */
export async function tellTransferFailure(
  title: 'sftp:screen.uploadFailed' | 'sftp:screen.downloadFailed',
  error: unknown,
  { name, isShown }: { name?: string | undefined; isShown: boolean },
): Promise<void> {
  if (error instanceof SFTPTransferCancelledError) return;
  if (!isShown) {
    const description = [name, translateError(error)].filter(Boolean).join('\n');
    toast.error(i18n.t(title), { description, duration: 8000 });
    return;
  }
  // A lost connection ends all transfers at once: one alert says so, and the list of transfers names them.
  if (isAlertOpen) return;
  isAlertOpen = true;
  await showOperationError(i18n.t(title), error);
  isAlertOpen = false;
}

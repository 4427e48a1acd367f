/*
 * Writes a text to the platform's clipboard and tells the outcome in a toast; a failed write
 * doesn't reach the caller.
 */
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { toast } from '#ui/controls/toast.tsx';

export async function copyMessageText(text: string): Promise<void> {
  try {
    await platform().clipboard.write(text);
    toast.success(i18n.t('ai:chat.messageCopied'));
  } catch {
    toast.error(i18n.t('ai:chat.copyFailed'));
  }
}

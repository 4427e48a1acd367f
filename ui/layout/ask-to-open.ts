import { i18n } from '#core/localization/i18n.ts';
import { alertQueue } from '#ui/controls/alert-queue.ts';

/** Its button is the tap without which the browser opens no window. */
export async function askToOpen(url: string): Promise<boolean> {
  const answer = await alertQueue.show({
    title: i18n.t('common:markdown.externalLinkTitle'),
    message: url,
    buttons: [
      { id: 'cancel', label: i18n.t('common:actions.cancel'), role: 'cancel' },
      { id: 'open', label: i18n.t('common:actions.open'), role: 'default' },
    ],
    dismissible: true,
  });
  return answer === 'open';
}

import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { openExternalPage } from './open-external-page.ts';
import { safeExternalUrl } from './safe-external-url.ts';

/** For links that others have written: shows where one leads before it opens. Anything but a plain web address is ignored. */
export async function confirmExternalLink(text: string): Promise<void> {
  const url = safeExternalUrl(text);
  if (!url) return;
  const { alerts } = platform();
  const choice = await alerts.show({
    title: i18n.t('common:markdown.externalLinkTitle'),
    message: `${url.hostname}\n\n${url.href}`,
    buttons: [
      { id: 'cancel', label: i18n.t('common:actions.cancel'), role: 'cancel' },
      { id: 'open', label: i18n.t('common:actions.open'), role: 'default' },
    ],
    dismissible: true,
  });
  if (choice !== 'open') return;
  try {
    await openExternalPage(url.href);
  } catch (error) {
    await alerts.show({
      title: i18n.t('common:markdown.openLinkFailedTitle'),
      message: translateError(error),
      buttons: [{ id: 'close', label: i18n.t('common:actions.close'), role: 'cancel' }],
      dismissible: true,
    });
  }
}

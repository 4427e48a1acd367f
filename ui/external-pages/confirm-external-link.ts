import { translateError } from '../../core/errors/translate-error.ts';
import { i18n } from '../../core/localization/i18n.ts';
import { platform } from '../../platform/platform.ts';

/** For links that others have written: shows where one leads before it opens. Anything but a plain web address is ignored. */
export async function confirmExternalLink(text: string): Promise<void> {
  const url = safeExternalUrl(text);
  if (!url) return;
  const { alerts, inAppBrowser } = platform();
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
    await inAppBrowser.open(url.href);
  } catch (error) {
    await alerts.show({
      title: i18n.t('common:markdown.openLinkFailedTitle'),
      message: translateError(error),
      buttons: [{ id: 'close', label: i18n.t('common:actions.close'), role: 'cancel' }],
      dismissible: true,
    });
  }
}

/** A login in the address could make it look like another one. */
function safeExternalUrl(text: string): URL | null {
  const url = URL.parse(text.trim());
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url : null;
}

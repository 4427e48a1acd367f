import { i18n } from '#core/localization/i18n.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { openExternalPage } from './open-external-page.ts';
import { safeExternalUrl } from './safe-external-url.ts';

/** For links that others have written: shows where one leads before it opens. Anything but a plain web address is ignored. */
export async function confirmExternalLink(text: string): Promise<void> {
  const url = safeExternalUrl(text);
  if (!url) return;
  const isConfirmed = await confirmAction({
    title: i18n.t('common:markdown.externalLinkTitle'),
    message: `${url.hostname}\n\n${url.href}`,
    confirmLabel: i18n.t('common:actions.open'),
    isDestructive: false,
  });
  if (!isConfirmed) return;
  try {
    await openExternalPage(url.href);
  } catch (error) {
    await showOperationError(i18n.t('common:markdown.openLinkFailedTitle'), error);
  }
}

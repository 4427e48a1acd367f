import { i18n } from '#core/localization/i18n.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';

/** Its button is the tap without which the browser opens no window. */
export const askToOpen = (url: string): Promise<boolean> =>
  confirmAction({
    title: i18n.t('common:markdown.externalLinkTitle'),
    message: url,
    confirmLabel: i18n.t('common:actions.open'),
    isDestructive: false,
  });

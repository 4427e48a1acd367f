import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';

export async function showMessage(title: string, message: string): Promise<void> {
  await platform().alerts.show({
    title,
    message,
    buttons: [{ id: 'close', label: i18n.t('common:actions.close'), role: 'cancel' }],
    dismissible: true,
  });
}

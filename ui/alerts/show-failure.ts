import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';

export async function showFailure(title: string, error: unknown): Promise<void> {
  await platform().alerts.show({
    title,
    message: translateError(error),
    buttons: [{ id: 'close', label: i18n.t('common:actions.close'), role: 'cancel' }],
    dismissible: true,
  });
}

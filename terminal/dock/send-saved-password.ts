import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import type { TerminalSessionController } from '#terminal/connection/terminal-session-controller.ts';
import { showFailure } from '#ui/alerts/show-failure.ts';

/** Without Return: the user still sees where it goes. */
export async function sendSavedPassword({ sendPassword }: TerminalSessionController): Promise<void> {
  try {
    if (await sendPassword()) return;
  } catch (error) {
    return showFailure(i18n.t('terminalDock:passwordReadFailed'), error);
  }
  await platform().alerts.show({
    title: i18n.t('terminalDock:noPasswordTitle'),
    message: i18n.t('terminalDock:noPasswordDescription'),
    buttons: [{ id: 'close', label: i18n.t('common:actions.close'), role: 'cancel' }],
    dismissible: true,
  });
}

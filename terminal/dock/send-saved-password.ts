import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import type { TerminalSessionController } from '#terminal/connection/terminal-session-controller.ts';
import type { TerminalInteractions } from '#terminal/interaction/terminal-interactions.ts';
import { showFailure } from '#ui/alerts/show-failure.ts';
import { asksForPassword } from './asks-for-password.ts';

/** Without Return: the user still sees where it goes. A shell would show it, and keep it in its history. */
export async function sendSavedPassword(
  { sendPassword }: TerminalSessionController,
  interactions: TerminalInteractions,
): Promise<void> {
  const isWanted = async () =>
    asksForPassword(await interactions.textBeforeCursor()) || (await confirmReadablePassword());
  try {
    if (await sendPassword(isWanted)) return;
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

async function confirmReadablePassword(): Promise<boolean> {
  const choice = await platform().alerts.show({
    title: i18n.t('terminalDock:passwordNotAskedTitle'),
    message: i18n.t('terminalDock:passwordNotAskedDescription'),
    buttons: [
      { id: 'cancel', label: i18n.t('common:actions.cancel'), role: 'cancel' },
      { id: 'type', label: i18n.t('terminalDock:typePassword'), role: 'destructive' },
    ],
    dismissible: true,
  });
  return choice === 'type';
}

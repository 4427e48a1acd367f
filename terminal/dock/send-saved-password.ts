import { asksForPassword } from '#contract/ssh/question-words.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { TerminalSessionController } from '#terminal/connection/terminal-session-controller.ts';
import type { TerminalInteractions } from '#terminal/interaction/terminal-interactions.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';
import { showMessage } from '#ui/alerts/show-message.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { toast } from '#ui/controls/toast.tsx';

/** Without Return: the user still sees where it goes. A shell would show it, and keep it in its history. */
export async function sendSavedPassword(
  { sendPassword }: TerminalSessionController,
  interactions: TerminalInteractions,
): Promise<void> {
  let isTyped = false;
  const isWanted = async () => {
    isTyped =
      asksForPassword(await interactions.textBeforeCursor()) ||
      (await confirmAction({
        title: i18n.t('terminalDock:passwordNotAskedTitle'),
        message: i18n.t('terminalDock:passwordNotAskedDescription'),
        confirmLabel: i18n.t('terminalDock:typePassword'),
      }));
    return isTyped;
  };
  try {
    if (await sendPassword(isWanted)) {
      // Nothing of it shows, and whoever taps again would have it twice.
      if (isTyped) toast.message(i18n.t('terminalDock:passwordTyped'), { duration: 2000 });
      return;
    }
  } catch (error) {
    return showOperationError(i18n.t('terminalDock:passwordReadFailed'), error);
  }
  await showMessage(i18n.t('terminalDock:noPasswordTitle'), i18n.t('terminalDock:noPasswordDescription'));
}

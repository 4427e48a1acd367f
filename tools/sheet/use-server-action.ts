import { useEffect, useRef, useState } from 'react';
import type { ServerToolActionResult } from '#contract/ssh/tool-result.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { showMessage } from '#ui/alerts/show-message.ts';

export interface Refusal {
  /** In the user's words. */
  reason: string;
  /** A shell line that does the same in the terminal. */
  command?: string | undefined;
}

interface ActionSheet {
  visible: boolean;
  /** What is acted on. */
  title: string;
  /** Shown when the user has no right to do it. */
  deniedText: string;
}

/**
 * Does one thing at a time on a server. That may take minutes, so the sheet can be closed meanwhile; a failure then comes
 * to the user in an alert.
 */
export function useServerAction({ visible, title, deniedText }: ActionSheet) {
  const [isBusy, setIsBusy] = useState(false);
  const [failure, setFailure] = useState<Refusal | null>(null);
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = visible;
    return () => {
      isShown.current = false;
    };
  }, [visible]);

  const fail = (refusal: Refusal) => {
    if (isShown.current) setFailure(refusal);
    else void showMessage(title, refusal.reason);
  };
  return {
    isBusy,
    failure,
    clearFailure: () => setFailure(null),
    /** Asked after something that took a while. */
    isOpen: () => isShown.current,

    async run(work: () => Promise<ServerToolActionResult>, andThen?: () => void): Promise<void> {
      if (isBusy) return;
      setIsBusy(true);
      setFailure(null);
      try {
        const result = await work();
        if (result.success) andThen?.();
        else fail({ reason: refusalText(result, deniedText), command: result.terminalCommand?.trim() });
      } catch (error) {
        fail({ reason: translateError(error) });
      } finally {
        setIsBusy(false);
      }
    },
  };
}

function refusalText(result: ServerToolActionResult & { success: false }, deniedText: string): string {
  if (result.code === 'sudo_password_required') return i18n.t('tools:systemd.sudoDescription');
  return result.code === 'permission_denied' ? deniedText : translateError(result);
}

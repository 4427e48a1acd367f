import { useState } from 'react';
import type { ServerToolActionResult } from '#contract/ssh/tool-result.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';

export interface Refusal {
  /** In the user's words. */
  reason: string;
  /** Does it from the terminal. */
  command?: string | undefined;
}

/** Does one thing at a time on a server. `deniedText` is for what the user has no right to. */
export function useServerAction(deniedText: string) {
  const [isBusy, setIsBusy] = useState(false);
  const [failure, setFailure] = useState<Refusal | null>(null);
  return {
    isBusy,
    failure,
    clearFailure: () => setFailure(null),

    /** `andThen` still belongs to the action. */
    async run(work: () => Promise<ServerToolActionResult>, andThen: () => unknown): Promise<void> {
      if (isBusy) return;
      setIsBusy(true);
      setFailure(null);
      try {
        const result = await work();
        if (result.success) await andThen();
        else setFailure({ reason: refusalText(result, deniedText), command: result.terminalCommand?.trim() });
      } catch (error) {
        setFailure({ reason: translateError(error) });
      } finally {
        setIsBusy(false);
      }
    },
  };
}

function refusalText(result: ServerToolActionResult & { success: false }, deniedText: string): string {
  if (result.code === 'sudo_password_required') return i18n.t('tools:systemd.sudoDescription');
  if (result.code === 'permission_denied') return deniedText;
  return translateError(result);
}

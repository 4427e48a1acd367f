import { useSyncExternalStore } from 'react';
import { assistantHostKey } from '#core/asking-assistants.ts';
import { sshSessionManager } from '#session/sessions.ts';
import { TerminalQuestionSheet } from '#terminal/connection/terminal-question-sheet.tsx';
import { useManagedSSHSession } from '#ui/sessions/use-managed-sessions.ts';
import { openApproval } from './chat-state.ts';
import { useChatState } from './use-ai-chat.ts';

/** The assistant wants to work on a host that was never opened before. */
export function HostKeyQuestion() {
  const id = useSyncExternalStore(assistantHostKey.listen, assistantHostKey.get);
  const session = useManagedSSHSession(id);
  // One question after the other.
  const isDeciding = useChatState((state) => openApproval(state) !== null);
  return (
    <TerminalQuestionSheet
      session={isDeciding ? null : session}
      onCancel={() => id && void sshSessionManager.destroy(id)}
    />
  );
}

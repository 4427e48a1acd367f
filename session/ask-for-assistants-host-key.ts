import { assistantHostKey } from '#core/asking-assistants.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { hostSessions } from './host-sessions.ts';
import type { WantedSession } from './managed-session.ts';

let lastQuestion = Promise.resolve();

/** Resolves when the user has decided whether he trusts the key that a server shows. One at a time. */
export function askForHostKey(wanted: Omit<WantedSession, 'purpose'>, signal: AbortSignal): Promise<void> {
  lastQuestion = lastQuestion.catch(() => {}).then(() => ask(wanted, signal));
  return lastQuestion;
}

/** A session asks for it as it connects, in a way that the user knows. It isn't needed any more once he has decided. */
async function ask(wanted: Omit<WantedSession, 'purpose'>, signal: AbortSignal): Promise<void> {
  if (signal.aborted) return;
  const id = createVelmoraId();
  const decided = Promise.withResolvers<void>();
  const look = () => {
    const session = hostSessions.getSession(id);
    const isWaiting = Boolean(session?.pendingHostKey);
    if (isWaiting) assistantHostKey.set(id);
    else if (session?.status !== 'connecting' || assistantHostKey.get()) decided.resolve();
  };
  hostSessions.begin(id, { ...wanted, purpose: 'sftp' });
  const unlisten = hostSessions.subscribeStore(look);
  signal.addEventListener('abort', () => decided.resolve(), { once: true });
  look();
  await decided.promise;
  unlisten();
  assistantHostKey.set(null);
  await hostSessions.destroy(id);
}

import { hasEnded } from './managed-session.ts';
import type { SessionStore } from './session-store.ts';

/**
 * How long after a failed call the session may still hear that its connection is gone, and one that has ended may become a
 * session for files. Milliseconds.
 */
const lossPatience = 2000;

/**
 * Waits until a session that has lost a connection has another one, however long the network or the user takes. Null
 * when there will be none, or when `lost` isn't lost at all.
 */
export async function nextConnection(
  sessions: SessionStore,
  sessionId: string,
  lost: string | null,
  signal: AbortSignal,
): Promise<string | null> {
  const { promise, resolve } = Promise.withResolvers<string | null>();
  let isPatient = true;
  const check = () => {
    const session = sessions.get(sessionId);
    const connection = session?.nativeSessionId;
    if (connection && connection !== lost) resolve(connection);
    else if (!session || (!isPatient && (connection || hasEnded(session)))) resolve(null);
  };
  const giveUp = () => resolve(null);
  const timer = setTimeout(() => {
    isPatient = false;
    check();
  }, lossPatience);
  const unlisten = sessions.subscribe(check);
  signal.addEventListener('abort', giveUp);
  check();
  return promise.finally(() => {
    clearTimeout(timer);
    unlisten();
  });
}

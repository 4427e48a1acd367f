import { failureWords } from '#contract/failure.ts';
import { AppError } from '#core/errors/app-error.ts';
import { hasMoved, isDown } from './managed-session.ts';
import type { SessionStore } from './session-store.ts';

/**
 * How long after a failed call the session may still hear that its connection is gone, and after a loss, that it will be
 * made anew. Milliseconds.
 */
const patience = 2000;

/**
 * Waits until a session has another connection than `lost`, however long the network or the user takes. Rejects when there
 * will be none to the same server, and after `failure` when that one isn't lost at all.
 */
export async function nextConnection(
  sessions: SessionStore,
  sessionId: string,
  lost: string | null,
  signal: AbortSignal,
  failure: unknown = new Error(failureWords.connectionClosed),
): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const giveUp = () => {
    const error = sessions.get(sessionId)?.error;
    reject(error ? AppError.fromMessage(error) : failure);
  };
  const check = () => {
    const session = sessions.get(sessionId);
    const connection = session?.nativeSessionId;
    if (!session || hasMoved(session)) giveUp();
    else if (connection && connection !== lost) resolve(connection);
    else if (connection || (isDown(session) && !session.willReconnect))
      timer ??= setTimeout(giveUp, patience);
    else {
      clearTimeout(timer);
      timer = undefined;
    }
  };
  const unlisten = sessions.subscribe(check);
  signal.addEventListener('abort', () => reject(signal.reason));
  check();
  return promise.finally(() => {
    clearTimeout(timer);
    unlisten();
  });
}

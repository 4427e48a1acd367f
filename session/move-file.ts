import { failureWords } from '#contract/failure.ts';
import { AppError } from '#core/errors/app-error.ts';
import { classifyError } from '#core/errors/classify-error.ts';
import { getVelmoraNativeModule } from './engine-client/engine.ts';
import { isDown, isLeftToUser } from './managed-session.ts';
import type { SessionStore } from './session-store.ts';
import type { SFTPTransfer } from './sftp-transfer.ts';

/** So many connections in a row may break before a transfer has got further than ever before. */
const mostVainTries = 5;
/**
 * How long after a failed call the session may still hear that its connection is gone, and after a loss, that it will be
 * made anew. Milliseconds.
 */
const patience = 2000;

/**
 * To the other side. A lost connection only interrupts that: it goes on with the session's next one, unless that leads to
 * another server. `look` gives the transfer as it is by now.
 */
export async function moveFile(
  sessions: SessionStore,
  look: () => SFTPTransfer,
  signal: AbortSignal,
  onLost: () => void,
): Promise<void> {
  const { id, sessionId, server, direction, localPath, remotePath, replaces } = look();
  let lost: string | null = null;
  let failure: unknown = new Error(failureWords.connectionClosed);
  let farthest = 0;
  for (let vainTries = 0; vainTries < mostVainTries; ) {
    const connection = await nextConnection(sessions, sessionId, lost, signal, failure);
    signal.throwIfAborted();
    if (sessions.get(sessionId)?.way !== server.way) throw new AppError('errors:ssh.hostMoved');
    try {
      const engine = getVelmoraNativeModule();
      if (direction === 'download')
        return await engine.downloadSFTPFileWithProgress(connection, id, remotePath, localPath);
      return await engine.uploadSFTPFileWithProgress(connection, id, localPath, remotePath, replaces);
    } catch (error) {
      failure = error;
    }
    if (!classifyError(failure)?.startsWith('errors:connection.')) break;
    const { transferred } = look();
    vainTries = transferred > farthest ? 0 : vainTries + 1;
    farthest = Math.max(farthest, transferred);
    lost = connection;
    onLost();
  }
  throw failure;
}

/**
 * Waits until the session has another connection than `lost`, however long the network or the user takes. Rejects when there
 * will be none to the same server, and with `failure` when that one isn't lost at all.
 */
async function nextConnection(
  sessions: SessionStore,
  sessionId: string,
  lost: string | null,
  signal: AbortSignal,
  failure: unknown,
): Promise<string> {
  signal.throwIfAborted();
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const giveUp = () => {
    const error = sessions.get(sessionId)?.error;
    reject(error ? AppError.fromMessage(error) : failure);
  };
  const check = () => {
    const session = sessions.get(sessionId);
    const connection = session?.nativeSessionId;
    if (!session || isLeftToUser(session)) giveUp();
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

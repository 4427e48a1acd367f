import { AppError } from '#core/errors/app-error.ts';
import { classifyError } from '#core/errors/classify-error.ts';
import { getVelmoraNativeModule } from './engine-client/engine.ts';
import { nextConnection } from './next-connection.ts';
import type { SessionStore } from './session-store.ts';
import type { SFTPTransfer } from './sftp-transfer.ts';

/** So many connections in a row may break before a transfer has got further than ever before. */
const mostVainTries = 5;

interface Course {
  signal: AbortSignal;
  /** Bytes. */
  transferred: () => number;
  onLost: () => void;
}

/**
 * To the other side. A lost connection only interrupts that: it goes on with the session's next one, unless that leads to
 * another server.
 */
export async function moveFile(
  sessions: SessionStore,
  { id, sessionId, server, direction, localPath, remotePath, isNew }: SFTPTransfer,
  { signal, transferred, onLost }: Course,
): Promise<void> {
  let lost: string | null = null;
  let failure: unknown;
  let farthest = 0;
  for (let vainTries = 0; vainTries < mostVainTries; ) {
    signal.throwIfAborted();
    const connection = await nextConnection(sessions, sessionId, lost, signal, failure);
    signal.throwIfAborted();
    if (sessions.get(sessionId)?.way !== server.way) throw new AppError('errors:ssh.hostMoved');
    try {
      const engine = getVelmoraNativeModule();
      if (direction === 'download')
        return await engine.downloadSFTPFileWithProgress(connection, id, remotePath, localPath);
      return await engine.uploadSFTPFileWithProgress(connection, id, localPath, remotePath, isNew);
    } catch (error) {
      failure = error;
    }
    if (!classifyError(failure)?.startsWith('errors:connection.')) break;
    vainTries = transferred() > farthest ? 0 : vainTries + 1;
    farthest = Math.max(farthest, transferred());
    lost = connection;
    onLost();
  }
  throw failure;
}

import { hostSessions } from '#session/host-sessions.ts';
import { untilKept } from '#session/keep-running.ts';
import type { PickedUpload, RetriedTransfer, WantedDownload } from '#session/sftp-transfer.ts';

// What a page has done with transfers. How they go stands in their list.

export async function beginUploads(sessionId: string, picked: PickedUpload[]): Promise<void> {
  hostSessions.startSFTPUploads(sessionId, picked);
  await untilKept();
}

export async function beginDownload(sessionId: string, wanted: WantedDownload): Promise<void> {
  hostSessions.startSFTPDownload(sessionId, wanted);
  await untilKept();
}

export const retryTransfers = async (sessionId: string, wanted: RetriedTransfer[]): Promise<void> =>
  hostSessions.retrySFTPTransfers(sessionId, wanted);
export const cancelTransfer = hostSessions.cancelSFTPTransfer;

/** The page has told its user how these have ended. */
export const tellEnds = async (ids: string[]): Promise<void> => hostSessions.tellEnds(ids);
/** Takes those that have ended off the list. */
export const clearFinishedTransfer = async (...ids: string[]): Promise<void> =>
  hostSessions.clearFinishedSFTPTransfer(...ids);

/** A page begins, and holds these files. */
export const beginReading = async (held: string[]): Promise<void> => hostSessions.beginReading(held);
/** How far the page is with a file that it copies to here. False: nobody wants it there any more. */
export const tellRead = async (
  id: string,
  localPath: string,
  transferred: number,
  total: number,
): Promise<boolean> => hostSessions.tellRead(id, localPath, transferred, total);
export const failReading = async (id: string, error: string): Promise<void> =>
  hostSessions.failReading(id, error);

/** A file browser shows the session; it ends some time after the last one has left. */
export const retainFileSession = async (id: string): Promise<void> => hostSessions.retainSFTPSession(id);
export const releaseFileSession = async (id: string): Promise<void> =>
  hostSessions.releaseSFTPSessionWhenIdle(id);

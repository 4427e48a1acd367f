import { hostSessions } from '#session/host-sessions.ts';
import { tidyPickedCopies } from '#session/picked-copies.ts';
import type { Upload } from '#session/sftp-transfer.ts';

const releaseCopies = tidyPickedCopies(hostSessions);

/** All copies of picked files, also when the page goes away. `failure`: the user's text, when not all have arrived. */
export async function uploadFiles(
  id: string,
  uploads: Upload[],
): Promise<{ uploaded: number; failure: string | null }> {
  const result = await hostSessions.uploadAll(id, uploads);
  releaseCopies(uploads.map(({ localPath }) => localPath));
  return result;
}

/** Into the user's folder for downloads. Gives the name that the file has got there. */
export async function downloadFile(
  id: string,
  remotePath: string,
  localPath: string,
  name: string,
): Promise<string> {
  const download = hostSessions.startSFTPDownload(id, remotePath, localPath, name, { isForUser: true });
  await download.completion;
  return hostSessions.getSFTPTransfer(download.id)?.name ?? name;
}

export const cancelTransfer = (transferId: string): Promise<boolean> =>
  hostSessions.cancelSFTPTransfer(transferId);
export const clearFinishedTransfer = async (transferId: string): Promise<void> =>
  hostSessions.clearFinishedSFTPTransfer(transferId);

/** A file browser shows the session; it ends some time after the last one has left. */
export const retainFileSession = async (id: string): Promise<void> => hostSessions.retainSFTPSession(id);
export const releaseFileSession = async (id: string): Promise<void> =>
  hostSessions.releaseSFTPSessionWhenIdle(id);

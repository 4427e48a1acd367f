import { hostSessions } from '#session/host-sessions.ts';
import { tidyPickedCopies } from '#session/picked-copies.ts';
import type { Upload } from '#session/sftp-transfer.ts';

const releaseCopies = tidyPickedCopies(hostSessions);

type UploadResult = Awaited<ReturnType<typeof hostSessions.uploadAll>>;

const rows = new Map<string, Promise<UploadResult>>();

/** Copies of picked files, also when the page goes away. `row` is theirs. Ends once all stand in the list. */
export async function beginUploads(row: string, id: string, uploads: Upload[]): Promise<void> {
  const uploading = hostSessions.uploadAll(id, uploads);
  rows.set(row, uploading);
  uploading.finally(() => releaseCopies(uploads.map(({ localPath }) => localPath)));
}

/**
 * `failure`: the user's text, when not all have arrived. A page whose link has ended meanwhile asks again; null: this host
 * has never heard of them.
 */
export const endOfUploads = async (row: string): Promise<UploadResult | null> =>
  (await rows.get(row)) ?? null;

/** How far the page is with a file that it copies to here. False: nobody wants it any more. */
export const tellRead = async (transferId: string, bytes: number): Promise<boolean> =>
  hostSessions.tellRead(transferId, bytes);
export const failReading = async (transferId: string, error: string): Promise<void> =>
  hostSessions.failReading(transferId, error);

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

export const cancelTransfer = hostSessions.cancelSFTPTransfer;
export const clearFinishedTransfer = async (transferId: string): Promise<void> =>
  hostSessions.clearFinishedSFTPTransfer(transferId);

/** A file browser shows the session; it ends some time after the last one has left. */
export const retainFileSession = async (id: string): Promise<void> => hostSessions.retainSFTPSession(id);
export const releaseFileSession = async (id: string): Promise<void> =>
  hostSessions.releaseSFTPSessionWhenIdle(id);

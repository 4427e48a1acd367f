import { velmoraFiles } from '#core/private-storage.ts';
import { platform } from '#platform/platform.ts';
import { getVelmoraNativeModule } from './engine-client/engine.ts';
import type { SFTPTransfer } from './sftp-transfer.ts';

/** The copies lie in the library's folder, which may have been moved since an earlier host noted their paths. */
export function findCopyHere(transfer: SFTPTransfer): SFTPTransfer {
  const { cacheDirectory, documentDirectory } = platform().files;
  const localPath = transfer.localPath
    .replace(/^.*(?=\/picked\/[^/]+\/[^/]+$)/, () => cacheDirectory)
    .replace(/^.*(?=\/Downloads\/[^/]+$)/, () => documentDirectory);
  return { ...transfer, localPath };
}

/** Of an upload that the page has read. Somebody may have cleared the app's cache. */
export async function hasLostCopy({ direction, status, localPath }: SFTPTransfer): Promise<boolean> {
  if (direction !== 'upload' || !['queued', 'failed'].includes(status) || !localPath) return false;
  const copy = await platform()
    .files.inspect(localPath)
    .catch(() => null);
  return copy === null;
}

/** The content of a download comes in one piece, and what has left its place is with the user. */
export async function isDownloaded({ direction, localPath }: SFTPTransfer): Promise<boolean> {
  return direction === 'download' && (await platform().files.inspect(localPath))?.size !== 0;
}

/** Moves a download to where the user finds it. Gives the name that it has got there. */
export async function publishDownload({ localPath, name }: SFTPTransfer): Promise<string> {
  const file = await platform().files.inspect(localPath);
  return file ? velmoraFiles().publishDownload(localPath, name) : name;
}

/** Once nobody needs it any more. What can't be deleted now goes when the host starts the next time. */
export function discardCopy({ id, direction, localPath }: SFTPTransfer): void {
  const { files } = platform();
  // The copy of a picked file stands in a folder of its own.
  const uri = direction === 'upload' ? localPath.slice(0, localPath.lastIndexOf('/')) : localPath;
  if (uri) files.delete(uri).catch(() => {});
  // A lost connection has left a part there.
  if (direction === 'download')
    getVelmoraNativeModule()
      .cancelSFTPTransfer(id)
      .catch(() => {});
}

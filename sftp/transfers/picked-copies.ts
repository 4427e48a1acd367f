import { platform } from '#platform/platform.ts';
import { sshSessionManager } from '#session/session-manager.ts';
import { isVisibleSFTPTransfer } from './sftp-transfer-status.ts';

/** The app's copies of files that the user has picked, while a transfer needs them or may be tried again. */
const kept = new Set<string>();

export function keepPickedCopy(uri: string): void {
  if (kept.size === 0) unlisten = sshSessionManager.subscribeTransferStore(dropUnneededCopies);
  kept.add(uri);
}

export async function deletePickedCopy(uri: string): Promise<void> {
  kept.delete(uri);
  if (kept.size === 0) unlisten();
  // Each copy stands in a folder of its own.
  await platform().files.delete(uri.slice(0, uri.lastIndexOf('/')));
}

let unlisten = () => {};

function dropUnneededCopies(): void {
  const needed = new Set(
    sshSessionManager
      .getTransfersSnapshot()
      // Without its session no failed upload can be tried again.
      .filter(
        (transfer) => isVisibleSFTPTransfer(transfer) && sshSessionManager.getSession(transfer.sessionId),
      )
      .map(({ localPath }) => localPath),
  );
  // What can't be deleted now goes when the app starts the next time.
  for (const uri of kept) if (!needed.has(uri)) deletePickedCopy(uri).catch(() => {});
}

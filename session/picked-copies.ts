import { platform } from '#platform/platform.ts';
import type { createSessionManager } from './session-manager.ts';
import { isActiveSFTPTransfer } from './sftp-transfer.ts';

/**
 * Sees to the app's copies of files that the user has picked. The function that it returns is told of those whose first
 * upload is over: they go once none is left that needs them or may be tried again.
 */
export function tidyPickedCopies(manager: ReturnType<typeof createSessionManager>) {
  const kept = new Set<string>();
  manager.subscribeTransferStore(dropUnneeded);

  function dropUnneeded(): void {
    if (kept.size === 0) return;
    const needed = new Set(
      manager
        .getTransfersSnapshot()
        // Without its session no failed upload can be tried again.
        .filter(
          (each) =>
            isActiveSFTPTransfer(each) || (each.status === 'failed' && manager.getSession(each.sessionId)),
        )
        .map(({ localPath }) => localPath),
    );
    for (const uri of kept) {
      if (needed.has(uri)) continue;
      kept.delete(uri);
      // What can't be deleted now goes when the host starts the next time.
      deletePickedCopy(uri).catch(() => {});
    }
  }

  return (uris: readonly string[]): void => {
    for (const uri of uris) kept.add(uri);
    dropUnneeded();
  };
}

/** Each stands in a folder of its own. */
export const deletePickedCopy = (uri: string): Promise<void> =>
  platform().files.delete(uri.slice(0, uri.lastIndexOf('/')));

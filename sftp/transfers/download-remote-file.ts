import { i18n } from '#core/localization/i18n.ts';
import { sshSessionManager } from '#session/session-manager.ts';
import { toast } from '#ui/controls/toast.tsx';
import { discardSFTPDownload, notifySFTPDownloads, prepareSFTPDownload } from './download-store.ts';
import { tellTransferFailure } from './tell-transfer-failure.ts';

/** Brings a file into the user's folder for downloads, and says how it went. */
export async function downloadRemoteFile(
  sessionId: string,
  { path, name }: { path: string; name: string },
  isShown: () => boolean,
): Promise<void> {
  try {
    const pending = await prepareSFTPDownload(name);
    const { displayName, temporaryUri } = pending;
    const { startSFTPDownload, getSFTPTransfer } = sshSessionManager;
    let savedName = displayName;
    try {
      const { id, completion } = startSFTPDownload(sessionId, path, temporaryUri, displayName, {
        isForUser: true,
      });
      await completion;
      savedName = getSFTPTransfer(id)?.name ?? displayName;
    } catch (error) {
      await discardSFTPDownload(pending).catch(() => {});
      throw error;
    }
    notifySFTPDownloads();
    toast.success(i18n.t('sftp:screen.downloadComplete'), {
      description: i18n.t('sftp:screen.downloadedToAndroid', { name: savedName }),
    });
  } catch (error) {
    await tellTransferFailure('sftp:screen.downloadFailed', error, { name, isShown: isShown() });
  }
}

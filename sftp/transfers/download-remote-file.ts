import { i18n } from '#core/localization/i18n.ts';
import { sshSessionManager } from '#session/session-manager.ts';
import { toast } from '#ui/controls/toast.tsx';
import { commitSFTPDownload, discardSFTPDownload, prepareSFTPDownload } from './download-store.ts';
import { tellTransferFailure } from './tell-transfer-failure.ts';

/** Brings a file into the user's folder for downloads, and says how it went. */
export async function downloadRemoteFile(
  sessionId: string,
  { path, name }: { path: string; name: string },
  isShown: () => boolean,
): Promise<void> {
  try {
    const pending = await prepareSFTPDownload(name);
    let savedName = pending.displayName;
    try {
      const publish = async () => {
        savedName = await commitSFTPDownload(pending);
      };
      await sshSessionManager.startSFTPDownload(
        sessionId,
        path,
        pending.temporaryUri,
        pending.displayName,
        publish,
      ).completion;
    } catch (error) {
      await discardSFTPDownload(pending).catch(() => {});
      throw error;
    }
    toast.success(i18n.t('sftp:screen.downloadComplete'), {
      description: i18n.t('sftp:screen.downloadedToAndroid', { name: savedName }),
    });
  } catch (error) {
    await tellTransferFailure('sftp:screen.downloadFailed', error, { name, isShown: isShown() });
  }
}

import { joinAddress } from '#contract/server-address.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { SSHHostKeyDetails } from '#session/engine-client/connect-errors.ts';
import { hostKeyTexts } from '#session/host-key-texts.ts';
import { SyncServerKeyError } from '#sync/remote/sync-provider.ts';
import { acceptSyncServerKey } from '#sync/sync-commands.host.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';

/** Does the work, and once more when an SFTP server shows a key that the user has yet to accept, and he does. */
export async function withServerKeyDecision<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    if (!(error instanceof SyncServerKeyError) || !(await askToAccept(error.serverKey))) throw error;
    await acceptSyncServerKey(error.serverKey);
    return work();
  }
}

function askToAccept(key: SSHHostKeyDetails): Promise<boolean> {
  const { host, port, fingerprintSHA256, previousFingerprintSHA256: previous } = key;
  const texts = hostKeyTexts(key);
  const parts = [
    joinAddress(host, port),
    i18n.t(`terminal:${texts.notice}`),
    i18n.t(`terminal:${texts.description}`),
    previous && `${i18n.t('terminal:hostKey.previousFingerprint')}\n${previous}`,
    `${i18n.t('terminal:hostKey.currentFingerprint')}\n${fingerprintSHA256}`,
  ];
  return confirmAction({
    title: i18n.t(`terminal:${texts.title}`),
    message: parts.filter(Boolean).join('\n\n'),
    confirmLabel: i18n.t(`terminal:${texts.accept}`),
    cancelLabel: i18n.t('terminal:hostKey.cancel'),
    isDestructive: texts.isWarning,
    dismissible: false,
  });
}

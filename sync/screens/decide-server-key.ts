import type { ChangedHostKey } from '#contract/ssh/session.ts';
import { i18n } from '#core/localization/i18n.ts';
import { SyncServerKeyError } from '#sync/remote/sync-provider.ts';
import { acceptSyncServerKey } from '#sync/sync-commands.host.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';

/** Does the work, and once more when an SFTP server shows another key than before and the user accepts it. */
export async function withServerKeyDecision<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    if (!(error instanceof SyncServerKeyError) || !(await askToAccept(error.serverKey))) throw error;
    await acceptSyncServerKey(error.serverKey);
    return work();
  }
}

function askToAccept(key: ChangedHostKey): Promise<boolean> {
  const { host, port, fingerprintSHA256, previousFingerprintSHA256 } = key;
  return confirmAction({
    title: i18n.t('terminal:hostKey.changedTitle'),
    message: i18n.t('sync:settings.serverKey.description', {
      server: `${host}:${port}`,
      previous: previousFingerprintSHA256 ?? i18n.t('sync:settings.serverKey.unknown'),
      current: fingerprintSHA256,
    }),
    confirmLabel: i18n.t('sync:settings.serverKey.accept'),
    dismissible: false,
  });
}

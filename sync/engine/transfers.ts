import {
  forgetSyncPassphrase,
  getCloudSyncConfig,
  getRememberedSyncPassphrase,
  rememberSyncPassphrase,
} from '#core/cloud-sync/cloud-sync-config-store.ts';
import { clearSyncKeyCache } from '#sync/remote/sync-crypto.ts';
import { downloadCloudSyncInternal } from './download-library.ts';
import { keepReadable } from './open-snapshot.ts';
import { enqueueSyncOperation } from './operation-queue.ts';
import { reconcileCloudSyncInternal, repeatAfterRaces, type SyncReconcileResult } from './reconcile.ts';
import { getCloudSyncSessionPassphrase, lockSync } from './session-passphrase.ts';
import { SyncConflictError } from './sync-conflict-errors.ts';
import { type TransferResult, uploadCloudSyncInternal } from './upload-library.ts';

/** Syncs with the password, which holds for this run from then on; also when a conflict is left to decide. */
export const unlockCloudSync = (passphrase: string, remember: boolean): Promise<SyncReconcileResult> =>
  enqueueSyncOperation('checking', false, async () => {
    // The one that is about to be replaced opens what was synced with it. Nobody need have tried it since the last start.
    const remembered = await getRememberedSyncPassphrase().catch(() => null);
    const config = await getCloudSyncConfig();
    if (config && remembered && remembered !== passphrase) await keepReadable(config, remembered);
    try {
      const result = await reconcileCloudSyncInternal(passphrase);
      await keepPassphrase(passphrase, remember);
      return result;
    } catch (error) {
      if (error instanceof SyncConflictError) await keepPassphrase(passphrase, remember);
      throw error;
    }
  });

/** At once, and again after what runs, which may have unlocked it. */
export async function lockCloudSync(): Promise<void> {
  const passphrase = getCloudSyncSessionPassphrase();
  await lockSync();
  await enqueueSyncOperation('saving', true, async () => {
    await lockSync();
    const config = await getCloudSyncConfig().catch(() => null);
    // Until it is unlocked, the password may have become another one.
    if (config && passphrase) await keepReadable(config, passphrase);
    await clearSyncKeyCache();
  });
}

/** Forced, it overwrites the cloud, if that still is what the user has seen. */
export const uploadCloudSync = (
  passphrase: string,
  force = false,
  expectedSignature?: string | null,
): Promise<TransferResult> =>
  enqueueSyncOperation('checking', false, () => {
    const upload = () => uploadCloudSyncInternal(passphrase, force, undefined, expectedSignature);
    return force ? upload() : repeatAfterRaces(upload);
  });

/** Overwrites this device, if the cloud still is what the user has seen. */
export const downloadCloudSync = (
  passphrase: string,
  expectedSignature?: string | null,
): Promise<TransferResult> =>
  enqueueSyncOperation('checking', false, () =>
    downloadCloudSyncInternal(passphrase, true, undefined, expectedSignature),
  );

export const keepPassphrase = (passphrase: string, remember: boolean): Promise<void> =>
  remember ? rememberSyncPassphrase(passphrase) : forgetSyncPassphrase();

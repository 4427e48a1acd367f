import { AppError } from '#core/errors/app-error.ts';
import { getCloudSyncStatus, observeRemote } from './cloud-sync-status.ts';
import { keepReadable, openRemote } from './open-snapshot.ts';
import { enqueueSyncOperation } from './operation-queue.ts';
import { reconcileCloudSyncInternal, repeatAfterRaces } from './reconcile.ts';
import { readReplaceable } from './remote-cache.ts';
import { requireConfig } from './require-config.ts';
import { getCloudSyncSessionPassphrase } from './session-passphrase.ts';
import { keepPassphrase } from './transfers.ts';
import { type TransferResult, uploadWithNewPassphrase } from './upload-library.ts';

/** Encrypts the cloud anew. Other devices ask for the new password with their next sync. */
export const changeCloudSyncPassphrase = (
  current: string,
  next: string,
  remember: boolean,
): Promise<TransferResult> =>
  enqueueSyncOperation('checking', true, async () => {
    if (!current || !next) throw new AppError('sync:settings.passphraseRequired');
    if (current === next) throw new AppError('sync:settings.passphraseSame');
    if (!getCloudSyncSessionPassphrase()) throw new AppError('sync:settings.unlockBeforeChange');
    if (getCloudSyncStatus().conflict) throw new AppError('sync:settings.resolveConflictBeforeChange');
    const result = await repeatAfterRaces(() => encryptAnew(current, next));
    await keepPassphrase(next, remember);
    return result;
  });

async function encryptAnew(current: string, next: string): Promise<TransferResult> {
  // What others have uploaded since would be lost, or be a reason to refuse.
  const { config, remote } = await reconcileCloudSyncInternal(current);
  await openRemote(config, remote, current);
  await keepReadable(config, current);
  return uploadWithNewPassphrase(config, remote, next, false);
}

/** Sets a new password without the old one. The cloud gets this device's library, whatever it holds. */
export const resetCloudSyncPassphrase = (next: string, remember: boolean): Promise<TransferResult> =>
  enqueueSyncOperation('checking', false, async () => {
    if (!next) throw new AppError('sync:settings.passphraseRequired');
    if (getCloudSyncSessionPassphrase()) throw new AppError('sync:settings.lockBeforeReset');
    const config = await requireConfig();
    const remote = await readReplaceable(config);
    observeRemote(config, remote);
    const result = await uploadWithNewPassphrase(config, remote, next, true);
    await keepPassphrase(next, remember);
    return result;
  });

import { AppError } from '#core/errors/app-error.ts';
import { envelopeSignature } from '#sync/remote/sync-envelope-format.ts';
import { getCloudSyncStatus, observeRemote } from './cloud-sync-status.ts';
import { openRemote } from './open-snapshot.ts';
import { enqueueSyncOperation } from './operation-queue.ts';
import { readRemote } from './remote-cache.ts';
import { requireConfig } from './require-config.ts';
import { getCloudSyncSessionPassphrase } from './session-passphrase.ts';
import { SyncConflictError } from './sync-conflict-errors.ts';
import { keepPassphrase } from './transfers.ts';
import { type TransferResult, uploadWithNewPassphrase } from './upload-library.ts';
import { verifyPassphrase } from './verify-passphrase.ts';
import { recoverLostUpload } from './write-snapshot.ts';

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
    const requested = await requireConfig();
    const remote = await readRemote(requested, true);
    observeRemote(requested, remote);
    const config = await verifyPassphrase(await recoverLostUpload(requested, remote), current, remote);
    const { lastSyncVersion } = config;
    if (remote && lastSyncVersion > 0 && remote.version !== lastSyncVersion) {
      throw new SyncConflictError(remote.version, lastSyncVersion, envelopeSignature(remote));
    }
    if (remote) await openRemote(config, remote, current);
    const result = await uploadWithNewPassphrase(config, remote, next, false);
    await keepPassphrase(next, remember);
    return result;
  });

/** For users who no longer know it: the cloud gets this device's library, whatever it holds. */
export const resetCloudSyncPassphrase = (next: string, remember: boolean): Promise<TransferResult> =>
  enqueueSyncOperation('checking', false, async () => {
    if (!next) throw new AppError('sync:settings.passphraseRequired');
    if (getCloudSyncSessionPassphrase()) throw new AppError('sync:settings.lockBeforeReset');
    const config = await requireConfig();
    const remote = await readRemote(config, true);
    observeRemote(config, remote);
    const result = await uploadWithNewPassphrase(config, remote, next, true);
    await keepPassphrase(next, remember);
    return result;
  });

import { AppError } from '#core/errors/app-error.ts';
import { isSyncDataEmpty } from '#sync/snapshot/sync-data-format.ts';
import { applyLibrary } from './apply-library.ts';
import { downloadAssetLogos } from './asset-logos.ts';
import { observeRemote, updateCloudSyncStatus } from './cloud-sync-status.ts';
import { lineageIn } from './lineage.ts';
import { exportLibrary } from './local-library.ts';
import { givesUpShared, mergeCloudSyncInternal } from './merge-libraries.ts';
import { openRemote } from './open-snapshot.ts';
import { haveMet, relate } from './relate.ts';
import { readRemote, verifyExpectedRemote } from './remote-cache.ts';
import { requireConfig } from './require-config.ts';
import { LocalDirtyConflictError, sidesOf } from './sync-conflict-errors.ts';
import { type PreparedSync, type TransferResult, uploadCloudSyncInternal } from './upload-library.ts';
import { verifyPassphrase } from './verify-passphrase.ts';
import { parentsHere } from './write-snapshot.ts';

/** Replaces the local library. Forced, local changes go with it; but none that are made meanwhile. */
export async function downloadCloudSyncInternal(
  passphrase: string,
  force: boolean,
  prepared?: PreparedSync,
  expectedSignature?: string | null,
): Promise<TransferResult> {
  const requested = prepared?.config ?? (await requireConfig());
  const remote = prepared ? prepared.remote : await readRemote(requested, true);
  observeRemote(requested, remote);
  verifyExpectedRemote(requested, remote, expectedSignature);
  const config = await verifyPassphrase(requested, passphrase, remote);
  if (!remote) return uploadCloudSyncInternal(passphrase, false, { config, remote });
  const { localRevision, lastSyncVersion, localDirty } = config;
  if (!force && localDirty) throw new LocalDirtyConflictError(...sidesOf(config, remote));

  updateCloudSyncStatus({ phase: 'decrypting' });
  const { data } = prepared?.cloud ?? (await openRemote(config, remote, passphrase));
  if (force) {
    const relation = await relate(config, remote, passphrase);
    const local = await exportLibrary(config).catch((error) => {
      // The user can mend a record that no device would take. Lost secrets only the cloud brings back.
      if (error instanceof AppError) throw error;
      return null;
    });
    const isKnown = local !== null && (await haveMet(relation, local.data));
    // A new device was set up first, or this one anew: nobody gives up what only he has for none, or for what it was made from.
    if (lastSyncVersion === 0 && local && (isKnown || isSyncDataEmpty(data))) {
      return mergeCloudSyncInternal(passphrase, relation, remote, undefined, 'cloud first');
    }
    // Devices that have what is given up here have to learn that it was.
    if (isKnown && givesUpShared(relation.lineage, await parentsHere(relation.config))) {
      return mergeCloudSyncInternal(passphrase, relation, remote, undefined, 'cloud only');
    }
  }
  updateCloudSyncStatus({ phase: 'downloading' });
  const logos = await downloadAssetLogos(config, data, passphrase);
  const lineage = lineageIn(remote, data);
  const applied = await applyLibrary(config, { envelope: remote, data, logos, lineage }, (current) => {
    if (current.localRevision === localRevision) return;
    const sides = sidesOf(current, remote);
    throw new LocalDirtyConflictError(...sides, 'errors:sync.localChangedDuringSync', !force);
  });
  return { config: applied, data, remote };
}

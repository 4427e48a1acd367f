import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import {
  getRememberedSyncPassphrase,
  updateCloudSyncConfig,
} from '#core/cloud-sync/cloud-sync-config-store.ts';
import { envelopeSignature } from '#sync/remote/sync-envelope-format.ts';
import { isSyncDataEmpty } from '#sync/snapshot/sync-data-format.ts';
import { observeRemote } from './cloud-sync-status.ts';
import { downloadCloudSyncInternal } from './download-library.ts';
import { exportLibrary } from './local-library.ts';
import { mergeCloudSyncInternal } from './merge-libraries.ts';
import { keepLastReadable } from './open-snapshot.ts';
import { isForeign, type Relation, recoverUpload, relate } from './relate.ts';
import { cachedRemote, readRemote } from './remote-cache.ts';
import { requireConfig, requireSameConfig, requireStored } from './require-config.ts';
import { InitialSyncConflictError, SyncConflictError } from './sync-conflict-errors.ts';
import { type TransferResult, uploadCloudSyncInternal, uploadRelated } from './upload-library.ts';
import { verifyPassphrase } from './verify-passphrase.ts';

export interface SyncReconcileResult extends TransferResult {
  action: 'none' | 'upload' | 'download';
  /** Of a saved configuration: the one before. */
  previousConfig?: CloudSyncConfig | null;
}

const mostAttempts = 5;
const pauseMs = 300;

/** The ordinary sync. What changes while it runs, here or in the cloud, begins it anew (optimistic locking). */
export async function reconcileCloudSyncInternal(
  passphrase: string,
  reuseCached = false,
): Promise<SyncReconcileResult> {
  const result = await repeatAfterRaces((attempt) => reconcileOnce(passphrase, reuseCached && attempt === 1));
  // After the next start nobody has this password any more, if it is changed elsewhere meanwhile.
  const id = result.config.lastSyncLineage?.id;
  if (id !== readableId && !(await getRememberedSyncPassphrase())) {
    await keepLastReadable(result.config, passphrase);
    readableId = id;
  }
  return result;
}

/** The last synced snapshot that was kept so. Other operations than this one sync too. */
let readableId: string | undefined;

export async function repeatAfterRaces<Result>(work: (attempt: number) => Promise<Result>): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await work(attempt);
    } catch (error) {
      if (!(error instanceof SyncConflictError) || !error.isRace || attempt === mostAttempts) throw error;
      // Devices that have met once would meet again.
      await new Promise((resolve) => setTimeout(resolve, attempt * pauseMs * Math.random()));
    }
  }
}

async function reconcileOnce(passphrase: string, reuseCached: boolean): Promise<SyncReconcileResult> {
  const requested = await requireConfig();
  const cached = reuseCached ? cachedRemote(requested) : null;
  const remote = cached ? cached.envelope : await readRemote(requested);
  observeRemote(requested, remote);
  const config = await verifyPassphrase(await recoverUpload(requested, remote), passphrase, remote);
  if (!remote) return actionOf(await uploadCloudSyncInternal(passphrase, false, { config, remote }));
  const relation = await relate(config, remote, passphrase);
  const { kind, config: related, cloud } = relation;
  if (kind === 'older' || kind === 'apart') return joinApart(passphrase, relation, remote);
  if (kind === 'same' && !related.localDirty) return confirmUnchanged(related, remote);
  if (kind === 'newer' && !related.localDirty) {
    const prepared = { config: related, remote, cloud };
    return actionOf(await downloadCloudSyncInternal(passphrase, false, prepared));
  }
  return actionOf(await uploadRelated(passphrase, relation, remote));
}

/** Where there is nothing to download, the local data has gone up. */
export const actionOf = (result: TransferResult): SyncReconcileResult => ({
  action: result.data ? 'download' : 'upload',
  ...result,
});

/** Where neither side comes from the other, the user may have to decide which one to keep. Settings alone join the other side. */
async function joinApart(
  passphrase: string,
  relation: Relation,
  remote: SyncEnvelope,
): Promise<SyncReconcileResult> {
  const { config, cloud } = relation;
  const { data } = await exportLibrary(config);
  const isEmpty = isSyncDataEmpty(data);
  const isCloudEmpty = cloud !== undefined && isSyncDataEmpty(cloud.data);
  const isTheirs = await isForeign(relation, data);
  if (isTheirs && !isEmpty && !isCloudEmpty) {
    throw new InitialSyncConflictError(remote.version, envelopeSignature(remote));
  }
  if (!isTheirs && config.lastSyncVersion > 0) {
    return actionOf(await uploadRelated(passphrase, relation, remote));
  }
  const isNew = isEmpty && !data.settings && !config.localDirty;
  const result = isNew
    ? await downloadCloudSyncInternal(passphrase, false, { config, remote, cloud })
    : await mergeCloudSyncInternal(passphrase, relation, remote, undefined, isEmpty ? 'cloud first' : {});
  return actionOf(result);
}

async function confirmUnchanged(config: CloudSyncConfig, remote: SyncEnvelope): Promise<SyncReconcileResult> {
  const stored = await recordObserved(config, remote);
  observeRemote(stored, remote);
  return { action: 'none', config: stored, remote };
}

/** Mostly there is nothing new, and nothing is written. Whoever keeps the place may have put another number on it. */
async function recordObserved(config: CloudSyncConfig, remote: SyncEnvelope): Promise<CloudSyncConfig> {
  if (config.lastRemoteSignature === envelopeSignature(remote)) return config;
  const stored = await updateCloudSyncConfig((current) => {
    requireSameConfig(config, current);
    return {
      ...current,
      lastRemoteSignature: envelopeSignature(remote),
      lastSyncVersion: Math.max(current.lastSyncVersion, remote.version),
      lastSyncDevice: remote.device,
      lastSyncDeviceId: remote.deviceId,
    };
  });
  return requireStored(stored);
}

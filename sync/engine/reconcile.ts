import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncData, SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { updateCloudSyncConfig } from '#core/cloud-sync/cloud-sync-config-store.ts';
import { reconcileWithSyncSDK } from '#sync/remote/sync-decision-bridge.ts';
import { getSyncDeviceID } from '#sync/remote/sync-device.ts';
import { envelopeSignature, matchesEnvelopeSignature } from '#sync/remote/sync-envelope-format.ts';
import { isSyncDataEmpty } from '#sync/snapshot/sync-data-format.ts';
import { observeRemote } from './cloud-sync-status.ts';
import { downloadCloudSyncInternal } from './download-library.ts';
import { exportLibrary } from './local-library.ts';
import { mergeCloudSyncInternal } from './merge-libraries.ts';
import { cachedRemote, readRemote } from './remote-cache.ts';
import { requireConfig, requireSameConfig, requireStored } from './require-config.ts';
import { rememberVerifiedPassphrase } from './session-passphrase.ts';
import {
  InitialSyncConflictError,
  LocalDirtyConflictError,
  RemoteSnapshotConflictError,
  SyncConflictError,
} from './sync-conflict-errors.ts';
import { uploadCloudSyncInternal } from './upload-library.ts';
import { verifyPassphrase } from './verify-passphrase.ts';
import { recoverLostUpload } from './write-snapshot.ts';

export interface SyncReconcileResult {
  action: 'none' | 'upload' | 'download';
  config: CloudSyncConfig;
  /** The cloud afterwards. */
  remote: SyncEnvelope | null;
  /** What was applied here. */
  data?: SyncData | undefined;
  /** Of a saved configuration: the one before. */
  previousConfig?: CloudSyncConfig | null;
}

const mostAttempts = 5;
const pauseMs = 300;

/** The ordinary sync. What changes while it runs, here or in the cloud, begins it anew. */
export async function reconcileCloudSyncInternal(
  passphrase: string,
  reuseCached = false,
): Promise<SyncReconcileResult> {
  return repeatAfterRaces((attempt) => reconcileOnce(passphrase, reuseCached && attempt === 1));
}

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
  const config = await verifyPassphrase(await recoverLostUpload(requested, remote), passphrase, remote);
  const { lastSyncVersion, localDirty, lastSyncData } = config;
  const localHasData = lastSyncVersion === 0 && !isSyncDataEmpty((await exportLibrary(config)).data);
  const remoteIsLocal = Boolean(remote?.deviceId) && remote?.deviceId === (await getSyncDeviceID());
  const state = {
    lastSyncVersion,
    localDirty,
    localHasData,
    remote: remote && { ...remote, data: '' },
    remoteIsLocal,
  };
  const { action, errorCode, message } = await reconcileWithSyncSDK(state);
  const conflict = [remote?.version ?? 0, lastSyncVersion, remote && envelopeSignature(remote)] as const;

  if (errorCode === 'LOCAL_DIRTY_CONFLICT') {
    if (!remote || !lastSyncData) throw new LocalDirtyConflictError(...conflict);
    return { action: 'download', ...(await mergeCloudSyncInternal(passphrase, config, remote)) };
  }
  if (errorCode === 'INITIAL_CONFLICT') {
    if (lastSyncVersion > 0) throw new SyncConflictError(...conflict);
    throw new InitialSyncConflictError(conflict[0], conflict[2]);
  }
  if (errorCode) throw new Error(message || 'Sync reconciliation failed');
  if (action === 'upload' || action === 'force_upload') {
    const force = action === 'force_upload';
    const result = await uploadCloudSyncInternal(passphrase, force, { config, remote });
    return { action: 'upload', config: result.config, remote: result.remote };
  }
  if (action === 'download') {
    const result = await downloadCloudSyncInternal(passphrase, false, { config, remote });
    return { action, ...result };
  }
  return confirmUnchanged(config, remote, passphrase);
}

async function confirmUnchanged(
  config: CloudSyncConfig,
  remote: SyncEnvelope | null,
  passphrase: string,
): Promise<SyncReconcileResult> {
  const { lastRemoteSignature, lastSyncVersion } = config;
  const signature = remote && envelopeSignature(remote);
  if (remote?.version === lastSyncVersion && lastRemoteSignature) {
    if (!matchesEnvelopeSignature(lastRemoteSignature, remote)) {
      throw new RemoteSnapshotConflictError(remote.version, lastSyncVersion, signature);
    }
  }
  const stored = await recordObserved(config, remote);
  rememberVerifiedPassphrase(passphrase, stored.passphraseCheck);
  observeRemote(stored, remote);
  return { action: 'none', config: stored, remote };
}

/** Mostly there is nothing new, and nothing is written. */
async function recordObserved(
  config: CloudSyncConfig,
  remote: SyncEnvelope | null,
): Promise<CloudSyncConfig> {
  const isKnown =
    remote !== null &&
    config.lastRemoteSignature === envelopeSignature(remote) &&
    (config.localDirty || config.lastSyncData === remote.data);
  if (isKnown) return config;
  const stored = await updateCloudSyncConfig((current) => {
    requireSameConfig(config, current);
    const { lastRemoteSignature, lastSyncDevice, lastSyncDeviceId, ...others } = current;
    if (!remote) return others;
    return {
      ...others,
      lastRemoteSignature: envelopeSignature(remote),
      lastSyncDevice: remote.device,
      lastSyncDeviceId: remote.deviceId,
      ...(!current.localDirty && { lastSyncData: remote.data }),
    };
  });
  return requireStored(stored);
}

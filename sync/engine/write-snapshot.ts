import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncData, SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { updateCloudSyncConfig } from '#core/cloud-sync/cloud-sync-config-store.ts';
import {
  getStartedUpload,
  rememberStartedUpload,
  type StartedUpload,
} from '#core/cloud-sync/sync-journal.ts';
import { getSyncProvider } from '#sync/remote/get-sync-provider.ts';
import { sha256 } from '#sync/remote/sha256.ts';
import { encryptSyncPayload } from '#sync/remote/sync-crypto.ts';
import { getSyncDeviceID, getSyncDeviceName } from '#sync/remote/sync-device.ts';
import { envelopeSignature } from '#sync/remote/sync-envelope-format.ts';
import type { SyncRemoteSnapshot } from '#sync/remote/sync-provider.ts';
import { updateCloudSyncStatus } from './cloud-sync-status.ts';
import { cacheRemote } from './remote-cache.ts';
import { requireSameConfig, requireStored } from './require-config.ts';

export async function sealSnapshot(
  data: SyncData,
  version: number,
  passphrase: string,
): Promise<SyncEnvelope> {
  updateCloudSyncStatus({ phase: 'encrypting' });
  const encrypted = await encryptSyncPayload(passphrase, JSON.stringify(data));
  return {
    version,
    device: getSyncDeviceName(),
    deviceId: await getSyncDeviceID(),
    updatedAt: Date.now(),
    envelopeSha256: await sha256(encrypted),
    data: encrypted,
  };
}

export type UploadFacts = Omit<StartedUpload, 'sha256'>;

/** The answer may never arrive. So this device writes down first what it sends, and knows it again in the cloud. */
export async function uploadEnvelope(
  config: CloudSyncConfig,
  envelope: SyncEnvelope,
  baseline: SyncRemoteSnapshot | null,
  facts: UploadFacts,
): Promise<void> {
  await rememberStartedUpload({ ...facts, sha256: envelope.envelopeSha256 });
  cacheRemote(config, await getSyncProvider(config).upload(config, envelope, baseline));
}

/** Makes the uploaded snapshot the one that later changes are compared with. */
export async function saveSuccessfulSync(
  config: CloudSyncConfig,
  envelope: SyncEnvelope,
  { localRevision, assetLogos, listHistory, passphraseCheck }: UploadFacts,
): Promise<CloudSyncConfig> {
  const stored = await updateCloudSyncConfig((current) => {
    requireSameConfig(config, current);
    const next = {
      ...current,
      ...baselineOf(envelope),
      lastSyncAssetLogos: assetLogos,
      listHistory,
      assetLogoWarnings: [],
      ...(passphraseCheck && { passphraseCheck }),
    };
    return current.localRevision === localRevision ? asClean(next) : next;
  });
  return requireStored(stored);
}

/** All local changes are in the cloud. */
export function asClean({ localDirtyAt, ...config }: CloudSyncConfig): CloudSyncConfig {
  return { ...config, localDirty: false };
}

export const baselineOf = (envelope: SyncEnvelope) => ({
  lastSyncData: envelope.data,
  lastSyncVersion: envelope.version,
  lastSyncAt: Date.now(),
  lastSyncDevice: envelope.device,
  lastSyncDeviceId: envelope.deviceId,
  lastRemoteSignature: envelopeSignature(envelope),
});

/** Finds an upload of this device in the cloud whose answer was lost, and records what it would have recorded. */
export async function recoverLostUpload(
  config: CloudSyncConfig,
  remote: SyncEnvelope | null,
): Promise<CloudSyncConfig> {
  if (!remote || remote.version <= config.lastSyncVersion || remote.deviceId !== (await getSyncDeviceID())) {
    return config;
  }
  const started = await getStartedUpload();
  if (started?.sha256 !== remote.envelopeSha256) return config;
  if (!started.isMerge) return saveSuccessfulSync(config, remote, started);
  // The cloud holds all changes of this device and others': it only has to be applied, unless there are newer ones.
  if (config.localRevision !== started.localRevision) return config;
  return requireStored(
    await updateCloudSyncConfig((current) =>
      current.localRevision === started.localRevision ? asClean(current) : current,
    ),
  );
}

import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncData, SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { newSyncPassphraseCheck } from '#sync/remote/sync-crypto.ts';
import { envelopeSignature, matchesEnvelopeSignature } from '#sync/remote/sync-envelope-format.ts';
import { ProviderVersionConflictError, type SyncRemoteSnapshot } from '#sync/remote/sync-provider.ts';
import { type LogoUploads, planLogoUploads, uploadLogos } from './asset-logos.ts';
import { observeRemote, updateCloudSyncStatus } from './cloud-sync-status.ts';
import { exportLibrary } from './local-library.ts';
import { mergeCloudSyncInternal } from './merge-libraries.ts';
import { isWrongPassphrase, openRemote } from './open-snapshot.ts';
import { readRemote, remoteBaseline, verifyExpectedRemote } from './remote-cache.ts';
import { requireConfig } from './require-config.ts';
import { rememberVerifiedPassphrase } from './session-passphrase.ts';
import { SyncConflictError } from './sync-conflict-errors.ts';
import { verifyPassphrase } from './verify-passphrase.ts';
import { saveSuccessfulSync, sealSnapshot, type UploadFacts, uploadEnvelope } from './write-snapshot.ts';

/** A configuration and what the cloud holds for it, read a moment ago. */
export interface PreparedSync {
  config: CloudSyncConfig;
  remote: SyncEnvelope | null;
}

export interface TransferResult extends PreparedSync {
  /** What was applied here; missing when only the cloud has changed. */
  data?: SyncData | undefined;
}

/** Forced, it overwrites what others have uploaded. Else it merges where both sides have changed. */
export async function uploadCloudSyncInternal(
  passphrase: string,
  force = false,
  prepared?: PreparedSync,
  expectedSignature?: string | null,
): Promise<TransferResult> {
  const requested = prepared?.config ?? (await requireConfig());
  const remote = prepared ? prepared.remote : await readRemote(requested, true);
  observeRemote(requested, remote);
  verifyExpectedRemote(requested, remote, expectedSignature);
  const config = await verifyPassphrase(requested, passphrase, remote);
  const {
    lastSyncVersion,
    lastSyncData,
    lastRemoteSignature,
    lastSyncAssetLogos = [],
    listGaps = [],
  } = config;

  if (remote && !force) {
    const isMoved = remote.version !== lastSyncVersion;
    const isOther = lastRemoteSignature && !matchesEnvelopeSignature(lastRemoteSignature, remote);
    if (lastSyncData && remote.version >= lastSyncVersion && (isMoved || isOther)) {
      return mergeCloudSyncInternal(passphrase, config, remote);
    }
    if (isMoved) throw new SyncConflictError(remote.version, lastSyncVersion, envelopeSignature(remote));
  }
  if (remote && force) await proveWith(config, remote, passphrase);

  const { data, revision } = await exportLibrary(config);
  const logos = await planLogoUploads(
    data.assetLogos ?? [],
    remote && !force ? lastSyncAssetLogos : [],
    passphrase,
  );
  const version = force ? (remote?.version ?? 0) + 1 : Math.max(lastSyncVersion, remote?.version ?? 0) + 1;
  // Who overwrites the cloud has decided that nothing is missing.
  const gaps = force ? [] : listGaps;
  return send(
    { config, remote, baseline: remoteBaseline(config, remote) },
    passphrase,
    version,
    logos,
    {
      ...data,
      listGaps: gaps,
    },
    { localRevision: revision, isMerge: false, assetLogos: logos.assets, listGaps: gaps },
  );
}

/** Writes everything anew. Without a baseline it overwrites whatever the cloud holds by then. */
export async function uploadWithNewPassphrase(
  config: CloudSyncConfig,
  remote: SyncEnvelope | null,
  passphrase: string,
  withoutBaseline: boolean,
): Promise<TransferResult> {
  const { data, revision } = await exportLibrary(config);
  const logos = await planLogoUploads(data.assetLogos ?? [], [], passphrase);
  const version = Math.max(config.lastSyncVersion, remote?.version ?? 0) + 1;
  const baseline = withoutBaseline ? null : remoteBaseline(config, remote);
  const listGaps = withoutBaseline ? [] : (config.listGaps ?? []);
  return send(
    { config, remote, baseline },
    passphrase,
    version,
    logos,
    { ...data, listGaps },
    {
      localRevision: revision,
      isMerge: false,
      assetLogos: logos.assets,
      listGaps,
      passphraseCheck: await newSyncPassphraseCheck(passphrase),
    },
  );
}

async function send(
  { config, remote, baseline }: PreparedSync & { baseline: SyncRemoteSnapshot | null },
  passphrase: string,
  version: number,
  logos: LogoUploads,
  data: SyncData,
  facts: UploadFacts,
): Promise<TransferResult> {
  const envelope = await sealSnapshot({ ...data, assetLogos: logos.assets }, version, passphrase);
  updateCloudSyncStatus({ phase: 'uploading' });
  try {
    await uploadLogos(config, logos.pictures, passphrase);
    await uploadEnvelope(config, envelope, baseline, facts);
  } catch (error) {
    if (!(error instanceof ProviderVersionConflictError)) throw error;
    const now = await readRemote(config, true);
    throw new SyncConflictError(
      now?.version ?? remote?.version ?? 0,
      config.lastSyncVersion,
      now && envelopeSignature(now),
      undefined,
      true,
    );
  }
  const saved = await saveSuccessfulSync(config, envelope, facts);
  rememberVerifiedPassphrase(passphrase, saved.passphraseCheck);
  observeRemote(saved, envelope);
  return { config: saved, remote: envelope };
}

/** This device's check says nothing about a password that was changed elsewhere. A damaged snapshot may be overwritten. */
async function proveWith(config: CloudSyncConfig, remote: SyncEnvelope, passphrase: string): Promise<void> {
  await openRemote(config, remote, passphrase).catch((error) => {
    if (isWrongPassphrase(error)) throw error;
  });
}

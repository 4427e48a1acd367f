import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncAssetLogo, SyncData, SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { newSyncPassphraseCheck } from '#sync/remote/sync-crypto.ts';
import { envelopeSignature, matchesEnvelopeSignature } from '#sync/remote/sync-envelope-format.ts';
import { ProviderVersionConflictError, type SyncRemoteSnapshot } from '#sync/remote/sync-provider.ts';
import { planLogoUploads, uploadLogos } from './asset-logos.ts';
import { observeRemote, updateCloudSyncStatus } from './cloud-sync-status.ts';
import { historyOfLocal } from './list-history.ts';
import { exportLibrary } from './local-library.ts';
import { mergeCloudSyncInternal } from './merge-libraries.ts';
import { isWrongPassphrase, openRemote } from './open-snapshot.ts';
import {
  damagedSignature,
  readRemote,
  readReplaceable,
  remoteBaseline,
  verifyExpectedRemote,
} from './remote-cache.ts';
import { requireConfig } from './require-config.ts';
import { rememberVerifiedPassphrase } from './session-passphrase.ts';
import { SyncConflictError } from './sync-conflict-errors.ts';
import { verifyPassphrase } from './verify-passphrase.ts';
import { saveSuccessfulSync, sealSnapshot, uploadEnvelope } from './write-snapshot.ts';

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
  // Only who has seen the damage may write over it.
  const isSeenDamage = force && expectedSignature === damagedSignature;
  const read = () => (isSeenDamage ? readReplaceable(requested) : readRemote(requested, true));
  const remote = prepared ? prepared.remote : await read();
  observeRemote(requested, remote);
  verifyExpectedRemote(requested, remote, expectedSignature);
  const config = await verifyPassphrase(requested, passphrase, remote);
  const { lastSyncVersion, lastSyncData, lastRemoteSignature, lastSyncAssetLogos = [] } = config;

  if (remote && !force) {
    const isMoved = remote.version !== lastSyncVersion;
    const isOther = lastRemoteSignature && !matchesEnvelopeSignature(lastRemoteSignature, remote);
    if (lastSyncData && remote.version >= lastSyncVersion && (isMoved || isOther)) {
      return mergeCloudSyncInternal(passphrase, config, remote);
    }
    if (isMoved) throw new SyncConflictError(remote.version, lastSyncVersion, envelopeSignature(remote));
  }
  if (remote && force) await proveWith(config, remote, passphrase);

  return writeLibrary(config, remote, {
    passphrase,
    baseline: remoteBaseline(config, remote),
    version: Math.max(force && !isSeenDamage ? 0 : lastSyncVersion, remote?.version ?? 0) + 1,
    previousLogos: remote && !force ? lastSyncAssetLogos : [],
    isOverwriting: force,
  });
}

/** Writes everything anew. Without a baseline it overwrites whatever the cloud holds by then. */
export const uploadWithNewPassphrase = async (
  config: CloudSyncConfig,
  remote: SyncEnvelope | null,
  passphrase: string,
  withoutBaseline: boolean,
): Promise<TransferResult> =>
  writeLibrary(config, remote, {
    passphrase,
    baseline: withoutBaseline ? null : remoteBaseline(config, remote),
    version: Math.max(config.lastSyncVersion, remote?.version ?? 0) + 1,
    previousLogos: [],
    isOverwriting: withoutBaseline,
    passphraseCheck: await newSyncPassphraseCheck(passphrase),
  });

interface WriteOptions {
  passphrase: string;
  baseline: SyncRemoteSnapshot | null;
  version: number;
  previousLogos: SyncAssetLogo[];
  /** The user has decided that nothing of the cloud is missing. */
  isOverwriting: boolean;
  passphraseCheck?: string;
}

async function writeLibrary(
  config: CloudSyncConfig,
  remote: SyncEnvelope | null,
  { passphrase, baseline, version, previousLogos, isOverwriting, passphraseCheck }: WriteOptions,
): Promise<TransferResult> {
  const { data, revision: localRevision } = await exportLibrary(config);
  const { assets: assetLogos, pictures } = await planLogoUploads(
    data.assetLogos ?? [],
    previousLogos,
    passphrase,
  );
  const history = historyOfLocal(config, data);
  const listHistory = isOverwriting ? { ...history, missed: [] } : history;
  const envelope = await sealSnapshot({ ...data, assetLogos, listHistory }, version, passphrase);
  const facts = { localRevision, isMerge: false, assetLogos, listHistory, passphraseCheck };
  updateCloudSyncStatus({ phase: 'uploading' });
  try {
    await uploadLogos(config, pictures, passphrase);
    await uploadEnvelope(config, envelope, baseline, facts);
  } catch (error) {
    if (!(error instanceof ProviderVersionConflictError)) throw error;
    const now = await readRemote(config, true);
    const versions = [now?.version ?? remote?.version ?? 0, config.lastSyncVersion] as const;
    throw new SyncConflictError(...versions, now && envelopeSignature(now), undefined, !isOverwriting);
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

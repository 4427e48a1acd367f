import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import {
  clearCloudSyncConfig,
  forgetSyncPassphrase,
  getCloudSyncConfig,
  getRememberedSyncPassphrase,
  rememberSyncPassphrase,
  saveCloudSyncConfig,
} from '#core/cloud-sync/cloud-sync-config-store.ts';
import { AppError } from '#core/errors/app-error.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { withLocalDataAccess } from '#core/local-data/local-data-queue.ts';
import { fetchSyncRegion, switchSyncRegion } from '#sync/access/official-sync-route.ts';
import { requireSyncAccess } from '#sync/access/sync-access.ts';
import { localOwnerId } from '#sync/access/sync-owner.ts';
import {
  officialSyncScope,
  requiresRegionConfirmation,
  resetOfficialSyncBaseline,
} from '#sync/access/sync-region.ts';
import { syncProvider } from '#sync/remote/engine-sync-provider.ts';
import { hasSameSyncTarget, retainOnlyActiveProvider, syncTargetId } from '#sync/remote/sync-target.ts';
import { getCloudSyncStatus, updateCloudSyncStatus } from './cloud-sync-status.ts';
import type { SyncRegionSelection } from './configuration.ts';
import { downloadCloudSyncInternal } from './download-library.ts';
import { lineageHere } from './lineage.ts';
import { keepReadable } from './open-snapshot.ts';
import { enqueueSyncOperation } from './operation-queue.ts';
import { actionOf, reconcileCloudSyncInternal, type SyncReconcileResult } from './reconcile.ts';
import {
  getCloudSyncSessionPassphrase,
  lockSync,
  setCloudSyncSessionPassphrase,
} from './session-passphrase.ts';
import { uploadCloudSyncInternal } from './upload-library.ts';

export interface SyncConfigurationRequest {
  /** As the user has entered it, and found valid. */
  config: CloudSyncConfig;
  passphrase: string;
  /** On this device, for syncs that nobody watches. */
  remember: boolean;
  /** Overwrites the other side. Missing: an ordinary sync. */
  action?: 'download' | 'upload' | undefined;
  /** Of the cloud that the user has seen when choosing the action; null: an empty one. */
  expectedRemoteSignature?: string | null | undefined;
  /** With the official service. */
  officialRegion?: SyncRegionSelection | undefined;
}

/** Saves it and syncs. When the first sync fails, all is as it was before; but conflicts to merge don't undo it. */
export async function saveSyncConfiguration(request: SyncConfigurationRequest): Promise<SyncReconcileResult> {
  let isUndone = true;
  const saving = enqueueSyncOperation('saving', false, async () => {
    await requireSyncAccess(request.config);
    const { isNewRegion, ...wanted } = await settlePlace(request);
    if (isNewRegion) await lockSync();
    const passphrases = {
      remembered: await getRememberedSyncPassphrase(),
      session: getCloudSyncSessionPassphrase(),
    };
    const previousConfig = await store(wanted);
    isUndone = false;
    const former = passphrases.session || passphrases.remembered;
    if (previousConfig && former && former !== wanted.passphrase) await keepReadable(previousConfig, former);
    updateCloudSyncStatus({
      config: wanted.config,
      remote: undefined,
      isDamaged: false,
      checkedAt: undefined,
    });
    try {
      setCloudSyncSessionPassphrase(wanted.passphrase);
      return { ...(await syncFirst(wanted)), previousConfig };
    } catch (error) {
      // The account has moved, so there is no way back.
      if (isNewRegion) await lockSync();
      // The place is the old one and has answered: what is left to decide needs this configuration.
      else if (!getCloudSyncStatus().mergeConflicts) {
        await rollBack(error, previousConfig, passphrases);
        isUndone = true;
      }
      throw error;
    }
  });
  return saving.catch((error) => {
    // At the place that stays there is nothing to decide, and nobody has looked. What lies at the other one is still told.
    if (isUndone) updateCloudSyncStatus({ error: null, conflict: false, checkedAt: undefined });
    throw error;
  });
}

/** Where the library will lie: in a region of the official service, or in a folder that this login can write. */
async function settlePlace(
  request: SyncConfigurationRequest,
): Promise<SyncConfigurationRequest & { isNewRegion: boolean }> {
  const { config, officialRegion: region } = request;
  if (config.provider !== 'official') {
    const stored = await getCloudSyncConfig();
    const isInUse = stored && hasSameSyncTarget(stored, config);
    return { ...request, config: isInUse ? config : await syncProvider.test(config), isNewRegion: false };
  }
  const { ownerAccountId } = config;
  const current = await fetchSyncRegion(ownerAccountId);
  if (!region && requiresRegionConfirmation(config, current)) {
    throw new AppError('sync:region.confirmRequired');
  }
  if (region && (!region.confirmed || region.generation !== current.generation)) {
    throw new AppError('sync:region.changed');
  }
  const isSwitch = region !== undefined && region.channel !== current.channel;
  const route = isSwitch
    ? await switchSyncRegion(ownerAccountId, region.channel, current.generation)
    : current;
  const officialScope = officialSyncScope(ownerAccountId, route);
  if (!isSwitch && !requiresRegionConfirmation(config, route)) {
    return { ...request, config: { ...config, officialScope }, isNewRegion: false };
  }
  const { action, expectedRemoteSignature, ...others } = request;
  return { ...others, config: resetOfficialSyncBaseline(config, officialScope), isNewRegion: true };
}

async function syncFirst(request: SyncConfigurationRequest): Promise<SyncReconcileResult> {
  const { action, passphrase, expectedRemoteSignature } = request;
  // Who has seen an empty cloud has given up nothing that another device has uploaded since.
  if (!action || expectedRemoteSignature === null) return reconcileCloudSyncInternal(passphrase);
  const transfer = action === 'download' ? downloadCloudSyncInternal : uploadCloudSyncInternal;
  return actionOf(await transfer(passphrase, true, undefined, expectedRemoteSignature));
}

/**
 * Resolves to the configuration before. What is known about the last sync stays, at another place only what tells where
 * the library comes from. The password is kept in the same step: a page that is loaded again at once would otherwise ask
 * for it.
 */
const store = ({
  config: wanted,
  passphrase,
  remember,
}: SyncConfigurationRequest): Promise<CloudSyncConfig | null> =>
  withLocalDataAccess(async () => {
    const stored = await getCloudSyncConfig();
    const config = retainOnlyActiveProvider({ ...wanted, ...(await lastSyncOf(stored, wanted)) });
    await saveCloudSyncConfig(config, remember ? passphrase : null);
    return stored;
  });

async function lastSyncOf(
  stored: CloudSyncConfig | null,
  wanted: CloudSyncConfig,
): Promise<Partial<CloudSyncConfig>> {
  const fresh = { lastSyncVersion: 0, lastSyncAssetLogos: [], assetLogoWarnings: [], localDirty: false };
  // One from before the first sign-in belongs to whoever signs in.
  const owners = [wanted.ownerAccountId, localOwnerId];
  const known = stored && owners.includes(stored.ownerAccountId) ? stored : null;
  const source: Partial<CloudSyncConfig> = {
    ...fresh,
    ...(known && (isSamePlace(known, wanted) ? known : await originOf(known, wanted))),
    localRevision: stored?.localRevision ?? 0,
  };
  return pick(source, lastSyncFields);
}

const pick = (config: Partial<CloudSyncConfig>, fields: readonly (keyof CloudSyncConfig)[]) =>
  Object.fromEntries(fields.map((field) => [field, config[field]])) as Partial<CloudSyncConfig>;

/** What holds at every place that the user's devices share. One that is left may have what is missed one day. */
async function originOf(stored: CloudSyncConfig, wanted: CloudSyncConfig): Promise<Partial<CloudSyncConfig>> {
  const last = stored.lastSyncVersion > 0 ? await lineageHere(stored) : null;
  const leftPlaces = { ...stored.leftPlaces, ...(last && { [await syncTargetId(stored)]: last.id }) };
  return {
    ...pick(stored, originFields),
    leftPlaces,
    joinedAfter: leftPlaces[await syncTargetId(wanted)],
  };
}

const originFields = [
  'lastSyncLineage',
  'lastSyncData',
  'lastSyncDeviceId',
  'localDirty',
  'localDirtyAt',
] as const;

const lastSyncFields = [
  'lastSyncData',
  'lastSyncVersion',
  'lastSyncAt',
  'lastSyncDevice',
  'lastSyncDeviceId',
  'lastRemoteSignature',
  'lastSyncAssetLogos',
  'assetLogoWarnings',
  'lastSyncLineage',
  'joinedAfter',
  'leftPlaces',
  'passphraseCheck',
  'localDirty',
  'localDirtyAt',
  'localRevision',
] as const satisfies (keyof CloudSyncConfig)[];

/** Configurations from the time of the first region name none. */
function isSamePlace(stored: CloudSyncConfig, wanted: CloudSyncConfig): boolean {
  const isFirstRegion =
    stored.provider === 'official' &&
    wanted.provider === 'official' &&
    !stored.officialScope &&
    wanted.officialScope === `${stored.ownerAccountId}/global/1`;
  return isFirstRegion || hasSameSyncTarget(stored, wanted);
}

async function rollBack(
  original: unknown,
  previous: CloudSyncConfig | null,
  { remembered, session }: { remembered: string | null; session: string },
): Promise<void> {
  try {
    await withLocalDataAccess(() => restore(previous));
    await (remembered ? rememberSyncPassphrase(remembered) : forgetSyncPassphrase());
    setCloudSyncSessionPassphrase(session);
  } catch (error) {
    throw new AppError(
      'sync:settings.rollbackFailed',
      { original: translateError(original), rollback: translateError(error) },
      { cause: original },
    );
  }
}

/** Changes that the user has made meanwhile stay marked. */
async function restore(previous: CloudSyncConfig | null): Promise<void> {
  if (!previous) return clearCloudSyncConfig();
  const current = await getCloudSyncConfig();
  const { localDirtyAt = previous.localDirtyAt, localRevision = previous.localRevision } = current ?? {};
  const { localDirtyAt: _, ...others } = previous;
  await saveCloudSyncConfig({
    ...others,
    localRevision,
    localDirty: previous.localDirty || current?.localDirty === true,
    ...(localDirtyAt !== undefined && { localDirtyAt }),
  });
}

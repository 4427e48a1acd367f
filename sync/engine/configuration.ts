import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { notifyCloudSyncScheduleChanged } from '#core/cloud-sync/cloud-sync-changes.ts';
import {
  clearCloudSyncConfig,
  getCloudSyncConfig,
  updateCloudSyncConfig,
} from '#core/cloud-sync/cloud-sync-config-store.ts';
import { AppError } from '#core/errors/app-error.ts';
import { withLocalDataAccess } from '#core/local-data/local-data-queue.ts';
import { fetchSyncRegion } from '#sync/access/official-sync-route.ts';
import { requireSyncAccess } from '#sync/access/sync-access.ts';
import {
  officialSyncScope,
  requiresRegionConfirmation,
  resetOfficialSyncBaseline,
  type SyncChannel,
} from '#sync/access/sync-region.ts';
import { syncProvider } from '#sync/remote/engine-sync-provider.ts';
import { clearSyncKeyCache } from '#sync/remote/sync-crypto.ts';
import { exportSyncData } from '#sync/snapshot/export-sync-data.ts';
import { isSyncDataEmpty } from '#sync/snapshot/sync-data-format.ts';
import { resetCloudSyncStatus, updateCloudSyncStatus } from './cloud-sync-status.ts';
import { enqueueSyncOperation } from './operation-queue.ts';
import { readUnsaved } from './remote-cache.ts';
import { requireSameConfig, requireStored } from './require-config.ts';
import { lockSync } from './session-passphrase.ts';

/** The region that the user has seen, and whether he agreed to it. */
export interface SyncRegionSelection {
  channel: SyncChannel;
  generation: number;
  confirmed: boolean;
}

/** Tries a configuration that isn't saved yet. */
export const testCloudSyncConfig = (config: CloudSyncConfig): Promise<void> =>
  enqueueSyncOperation('testing', false, async () => void (await test(config)));

/** What the user has to know before he saves it for the first time. */
export const prepareCloudSyncSetup = (
  config: CloudSyncConfig,
): Promise<{ remote: SyncEnvelope | null; localHasData: boolean }> =>
  enqueueSyncOperation('testing', false, async () => {
    const tested = await test(config);
    updateCloudSyncStatus({ phase: 'checking' });
    const [remote, localHasData] = await Promise.all([
      readUnsaved(tested),
      withLocalDataAccess(exportSyncData).then(
        (local) => !isSyncDataEmpty(local),
        // With lost secrets: the cloud may be what brings them back.
        () => true,
      ),
    ]);
    return { remote, localHasData };
  });

/**
 * Also ends one that can't be read, and at once: its place may be what hangs. Resolves to why this device could not forget
 * all about it, or null.
 */
export async function removeCloudSyncConfiguration(): Promise<unknown> {
  await forgetConfiguration();
  return enqueueSyncOperation('saving', false, async () => {
    // What ran may have brought it back.
    await forgetConfiguration();
    resetCloudSyncStatus();
    return clearSyncKeyCache().then(
      () => null,
      (error) => error,
    );
  });
}

/** Waits for no place that hangs. */
export async function setCloudSyncAutomatic(autoSyncEnabled: boolean): Promise<CloudSyncConfig> {
  const config = await updateCloudSyncConfig((current) => ({ ...current, autoSyncEnabled }));
  notifyCloudSyncScheduleChanged();
  return requireStored(config);
}

/** Goes on in the region that the account has moved to, which holds other data. Sync is locked afterwards. */
export const confirmOfficialSyncRegion = (selection: SyncRegionSelection): Promise<CloudSyncConfig | null> =>
  enqueueSyncOperation('saving', false, async () => {
    const config = await getCloudSyncConfig();
    if (config?.provider !== 'official' || !selection.confirmed) {
      throw new AppError('sync:region.confirmRequired');
    }
    await requireSyncAccess(config);
    const route = await fetchSyncRegion(config.ownerAccountId);
    if (route.channel !== selection.channel || route.generation !== selection.generation) {
      throw new AppError('sync:region.changed');
    }
    await lockSync();
    const stored = await updateCloudSyncConfig((current) => {
      requireSameConfig(config, current);
      return requiresRegionConfirmation(current, route)
        ? resetOfficialSyncBaseline(current, officialSyncScope(current.ownerAccountId, route))
        : current;
    });
    resetCloudSyncStatus();
    return stored;
  });

async function test(config: CloudSyncConfig): Promise<CloudSyncConfig> {
  await requireSyncAccess(config);
  return syncProvider.test(config);
}

async function forgetConfiguration(): Promise<void> {
  await lockSync();
  await clearCloudSyncConfig();
}

import type { CloudSyncConfig, Lineage } from '#contract/ssh/sync-config.ts';
import type { SyncData, SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { commitCloudSyncData } from '#core/cloud-sync/cloud-sync-config-store.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { notifyCloudSyncDataApplied } from '#core/local-data/local-change-events.ts';
import { withLocalDataAccess } from '#core/local-data/local-data-queue.ts';
import { readSharedSettings } from '#core/local-data/shared-settings.ts';
import { replaceSyncData } from '#sync/snapshot/replace-sync-data.ts';
import { type LogoDownloads, saveFetchedLogos } from './asset-logos.ts';
import { observeRemote, updateCloudSyncStatus } from './cloud-sync-status.ts';
import { requireSameConfig } from './require-config.ts';
import { asClean, lastSyncFacts } from './write-snapshot.ts';

export interface ArrivedLibrary {
  envelope: SyncEnvelope;
  data: SyncData;
  logos: LogoDownloads;
  lineage: Lineage;
}

/** Replaces the local library and records the sync, both or neither. `check` throws when local changes forbid it. */
export async function applyLibrary(
  config: CloudSyncConfig,
  { envelope, data, logos, lineage }: ArrivedLibrary,
  check: (current: CloudSyncConfig) => void,
): Promise<CloudSyncConfig> {
  updateCloudSyncStatus({ phase: 'applying' });
  const committed = await withLocalDataAccess(async () => {
    const settings = await readSharedSettings(await openVelmoraDatabase());
    return commitCloudSyncData(
      (current) => {
        requireSameConfig(config, current);
        check(current);
        const applied = asClean({
          ...current,
          ...lastSyncFacts(envelope, lineage, current),
          lastSyncAssetLogos: logos.committed,
          assetLogoWarnings: logos.failures,
        });
        // Where nobody has chosen any settings yet, this device's stay, and are news to the others.
        return { ...applied, localDirty: !data.settings && Object.keys(settings).length > 0 };
      },
      (handle) => replaceSyncData(handle, data),
    );
  });
  const saved = await saveFetchedLogos(committed, logos);
  observeRemote(saved, envelope);
  notifyCloudSyncDataApplied();
  return saved;
}

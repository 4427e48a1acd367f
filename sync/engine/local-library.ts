import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncData } from '#contract/ssh/sync-data.ts';
import { withLocalDataAccess } from '#core/local-data/local-data-queue.ts';
import { exportSyncData } from '#sync/snapshot/export-sync-data.ts';
import { requireSoundRecords } from '#sync/snapshot/sound-records.ts';
import { requireConfig, requireSameConfig } from './require-config.ts';

export interface LocalLibrary {
  data: SyncData;
  /** Later changes are not in the data. */
  revision: number;
}

/** Reads the library between two changes of the user's, if the place is still the expected one. */
export const exportLibrary = (expected: CloudSyncConfig): Promise<LocalLibrary> =>
  withLocalDataAccess(async () => {
    const config = await requireConfig();
    requireSameConfig(expected, config);
    const data = await exportSyncData();
    requireSoundRecords(data);
    return { revision: config.localRevision, data };
  });

import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncData } from '#contract/ssh/sync-data.ts';
import { requireSoundRecords } from '#core/database/sound-records.ts';
import { withLocalDataAccess } from '#core/local-data/local-data-queue.ts';
import { DamagedRecordError, exportSyncData } from '#sync/snapshot/export-sync-data.ts';
import { mendRecords } from '#sync/snapshot/mend-records.ts';
import { lineageHere } from './lineage.ts';
import { lastSynced } from './open-snapshot.ts';
import { requireConfig, requireSameConfig } from './require-config.ts';
import { getCloudSyncSessionPassphrase } from './session-passphrase.ts';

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
    const data = await exportSyncData().catch((error) => exportMended(config, error));
    requireSoundRecords(data);
    return { revision: config.localRevision, data };
  });

/** What the disk has damaged becomes what it was at the last sync: left out, it would be deleted everywhere. */
async function exportMended(config: CloudSyncConfig, damage: unknown): Promise<SyncData> {
  if (!(damage instanceof DamagedRecordError)) throw damage;
  const [former] = await lastSynced(config, getCloudSyncSessionPassphrase());
  if (!former && (await lineageHere(config))) throw damage;
  await mendRecords(former);
  return exportSyncData();
}

import type { SyncData } from '#contract/ssh/sync-data.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { notifyCloudSyncDataApplied } from '#core/local-data/local-change-events.ts';
import { readSyncData, type StoredRow } from './export-sync-data.ts';
import { mendedRecords } from './mended-records.ts';
import { replaceSyncData } from './replace-sync-data.ts';
import { recordLists } from './sync-data-format.ts';

/** Makes the records that the disk has damaged what they are in a former snapshot. One that isn't there is gone. */
export async function mendRecords(former: SyncData | undefined): Promise<void> {
  const names = await (await openVelmoraDatabase()).transaction(async (handle) => {
    const damaged: StoredRow[] = [];
    const data = await readSyncData(handle, damaged);
    const names = new Map(
      damaged.map(({ id, name, payload }) => [id, name ?? /"name\W+([^"]+)/.exec(payload)?.[1] ?? id]),
    );
    for (const key of recordLists) {
      const lost = former?.[key]?.filter(({ id }) => names.has(id)) ?? [];
      data[key] = [...(data[key] ?? []), ...lost];
    }
    await replaceSyncData(handle, data);
    return names.values();
  });
  mendedRecords.set([...mendedRecords.get(), ...names]);
  notifyCloudSyncDataApplied();
}

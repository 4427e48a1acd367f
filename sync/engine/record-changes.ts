import type { Decision, Lineage, RecordChange } from '#contract/ssh/sync-config.ts';
import type { SyncData } from '#contract/ssh/sync-data.ts';
import { getCloudSyncConfig } from '#core/cloud-sync/cloud-sync-config-store.ts';
import { recordsIn } from './deleted-records.ts';

const mostChanges = 300;

/**
 * Who has changed which record last, for the user who has to choose between two versions. `former` is what the library was
 * made from.
 */
export async function changesIn(
  library: SyncData,
  parents: Lineage[],
  former: SyncData[],
  device: string,
  decided: Pick<Decision, 'key'>[] = [],
): Promise<RecordChange[]> {
  // Nothing tells when a record was deleted: at the latest with the last change here.
  const { localDirtyAt: deletedAt = library.exportedAt } = (await getCloudSyncConfig()) ?? {};
  const known = parents.flatMap(({ changes = [] }) => changes);
  const before = former.map(recordsIn);
  const now = recordsIn(library);
  const all = before.length > 0 ? [now, ...before].flatMap((records) => [...records.keys()]) : [];
  for (const key of new Set(all)) {
    const record = now.get(key);
    // Every change gives a record a new time.
    if (before.some((records) => records.get(key)?.updatedAt === record?.updatedAt)) continue;
    known.push({ key, device, at: Number(record?.updatedAt ?? deletedAt) });
  }
  // Whoever chooses an older version has made it the newest.
  for (const { key } of decided) known.push({ key, device, at: library.exportedAt });
  const latest = known.toSorted((one, two) => two.at - one.at);
  const keys = new Set<string>();
  return latest.filter(({ key }) => !keys.has(key) && keys.add(key)).slice(0, mostChanges);
}

import type { SyncData, SyncRecord } from '#contract/ssh/sync-data.ts';
import { emptyPast } from './deleted-records.ts';
import { toldLineage } from './lineage.ts';

// An early client doesn't tell what it has worked on. But it leaves the times of records as they were, and every change
// gives a record a new time: a time that the cloud shares with former snapshots tells where it comes from.

/** A former snapshot of this device's library. */
export interface Past {
  id: string;
  data: SyncData;
}

/** The lists that such a client knows and whose records have a time. */
const timedKinds = ['hosts', 'credentials', 'snippets', 'snippetGroups', 'portForwards'] as const;

/**
 * Ids of the snapshots that its library certainly was made from: those that have brought a version of a record, which the
 * cloud has too. Only where the snapshot before is known and was the only one can be told what was new.
 */
export function findSeenByEarlyClient(cloud: SyncData, pasts: Past[]): string[] {
  const inCloud = timedKinds.map((kind) => byId(cloud[kind]));
  const seen = new Set<string>();
  for (const { id, data } of pasts) {
    const descent = toldLineage(data);
    if (seen.has(id) || !descent) continue;
    const [parentId, ...others] = descent.ancestors;
    const parent = pasts.find((past) => past.id === parentId)?.data;
    const reach = new Set(parent && toldLineage(parent)?.ancestors);
    if (parentId && !(parent && others.every((ancestor) => reach.has(ancestor)))) continue;
    const hasNewInCloud = timedKinds.some((kind, index) => {
      const before = byId(parent?.[kind] ?? []);
      return data[kind].some(
        (record) =>
          before.get(record.id)?.updatedAt !== record.updatedAt &&
          isSameVersion(inCloud[index]?.get(record.id), record),
      );
    });
    if (hasNewInCloud) for (const ancestor of [id, ...descent.ancestors]) seen.add(ancestor);
  }
  return [...seen];
}

/**
 * What a merge with it starts from: records that the cloud has as they once were here weren't changed there, however old
 * the snapshot is that both certainly come from. Lists and settings that it doesn't know are as they were last. What it
 * changes twice may be asked about: to count its own last snapshot as its past, too, has lost changes in copied folders.
 */
export function completePast(past: SyncData | null, cloud: SyncData, pasts: Past[]): SyncData {
  const completed = { ...(past ?? { ...emptyPast, ...unknownTo(cloud, pasts[0]?.data) }) };
  for (const kind of timedKinds) {
    const known = pasts.map(({ data }) => byId(data[kind]));
    const unchanged = cloud[kind].filter((record) =>
      known.some((records) => isSameVersion(record, records.get(record.id))),
    );
    const ids = new Set(unchanged.map(({ id }) => id));
    completed[kind] = [...completed[kind].filter(({ id }) => !ids.has(id)), ...unchanged];
  }
  return completed;
}

function unknownTo(
  cloud: SyncData,
  { networkProxies, terminalThemes, sftpFavoritePaths, assetLogos, settings }: Partial<SyncData> = {},
): Partial<SyncData> {
  const parts = Object.entries(settings ?? {}).filter(([name]) => !(name in (cloud.settings ?? {})));
  return {
    networkProxies,
    terminalThemes,
    sftpFavoritePaths,
    assetLogos,
    ...(settings && { settings: Object.fromEntries(parts) }),
  } as Partial<SyncData>;
}

const byId = (records: SyncRecord[]): Map<string, SyncRecord> =>
  new Map(records.map((record) => [record.id, record]));

/** A merge can give two versions the same time. The client may have dropped fields. */
const isSameVersion = (inCloud: SyncRecord | undefined, here: SyncRecord | undefined): boolean =>
  inCloud !== undefined &&
  here !== undefined &&
  inCloud.updatedAt === here.updatedAt &&
  Object.entries(inCloud).every(([field, value]) => JSON.stringify(value) === JSON.stringify(here[field]));

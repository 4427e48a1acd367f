import type { DeletedRecords, Lineage } from '#contract/ssh/sync-config.ts';
import type { SyncData, SyncRecord } from '#contract/ssh/sync-data.ts';
import { descentIn } from './lineage.ts';

// Where two libraries have parted, this device may know a common past only from long before. A record that was made after
// that and is missing on one side looks new on the other. So snapshots tell which records are gone, and in which version.

/** The lists whose records have an id and a time. */
const kinds = [
  'hosts',
  'credentials',
  'networkProxies',
  'snippets',
  'portForwards',
  'terminalThemes',
] as const;

const mostDeleted = 300;

/** What a library has to tell that was made from these. `former`: snapshots whose records it had, or could have had. */
export function deletedFrom(library: SyncData, parents: Lineage[], former: SyncData[]): DeletedRecords {
  const deleted = new Map<string, number>();
  const add = (key: string, version: number) =>
    deleted.set(key, Math.max(version, deleted.get(key) ?? version));
  for (const data of former) {
    for (const [key, record] of recordsIn(data)) add(key, versionOf(record));
  }
  for (const parent of parents) {
    for (const [key, version] of Object.entries(parent.deleted ?? {})) add(key, version);
  }
  const here = recordsIn(library);
  return Object.fromEntries([...deleted].filter(([key]) => !here.has(key)).slice(0, mostDeleted));
}

interface Side {
  data: SyncData;
  deleted: DeletedRecords | undefined;
}

/**
 * The past of a merge, with what one side still has as the other has deleted it. What has changed since is the user's to
 * decide. A record that the past itself has lost already was brought back on purpose.
 */
export function completeWithDeleted(pasts: SyncData[], one: Side, other: Side): SyncData[] {
  const inPast = new Set(pasts.flatMap((past) => [...recordsIn(past).keys()]));
  const lostBefore = new Set(pasts.flatMap((past) => Object.keys(descentIn(past)?.deleted ?? {})));
  const missing = [...onlyIn(one, other), ...onlyIn(other, one)].filter(
    ([key]) => !inPast.has(key) && !lostBefore.has(key),
  );
  if (missing.length === 0) return pasts;
  return (pasts.length > 0 ? pasts : [emptyPast]).map((past) => {
    const completed = { ...past };
    for (const kind of kinds) {
      const records = missing.filter(([key]) => key.startsWith(`${kind}/`)).map(([, record]) => record);
      if (records.length > 0) completed[kind] = [...(past[kind] ?? []), ...records];
    }
    return completed;
  });
}

function onlyIn(side: Side, { data, deleted = {} }: Side): [key: string, record: SyncRecord][] {
  const there = recordsIn(data);
  return [...recordsIn(side.data)].flatMap(([key, record]) => {
    if (there.has(key) || !Object.hasOwn(deleted, key)) return [];
    return [[key, deleted[key] === versionOf(record) ? record : { ...record, isOther: true }]];
  });
}

const versionOf = ({ updatedAt }: SyncRecord): number => Number(updatedAt ?? 0);

const recordsIn = (data: SyncData): Map<string, SyncRecord> =>
  new Map(kinds.flatMap((kind) => (data[kind] ?? []).map((record) => [`${kind}/${record.id}`, record])));

/** Tells nothing of settings and of lists that early clients don't know. */
export const emptyPast: SyncData = {
  version: '1',
  exportedAt: 0,
  hosts: [],
  credentials: [],
  hostGroups: [],
  snippets: [],
  snippetGroups: [],
  portForwards: [],
};

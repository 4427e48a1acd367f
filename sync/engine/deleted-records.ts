import type { Decision, DeletedRecords, Lineage } from '#contract/ssh/sync-config.ts';
import { comparedFields, namingFields } from '#contract/ssh/sync-conflict-fields.ts';
import type { SyncData, SyncRecord } from '#contract/ssh/sync-data.ts';
import { sha256 } from '#sync/remote/sha256.ts';
import { recordLists } from '#sync/snapshot/sync-data-format.ts';
import { nearestFirst, toldLineage } from './lineage.ts';

// Where two libraries have parted, this device may know a common past only from long before. A record that was made after
// that and is missing on one side looks new on the other. So snapshots tell which records are gone, and in which version.

const mostDeleted = 300;

/** What a library has to tell that was made from these. `former`: snapshots whose records it had, or could have had. */
export async function deletedFrom(
  library: SyncData,
  parents: Lineage[],
  former: SyncData[],
): Promise<DeletedRecords> {
  const here = recordsIn(library);
  const deleted = new Map<string, string>();
  for (const [key, record] of former.flatMap((data) => [...recordsIn(data)])) {
    if (!here.has(key) && !deleted.has(key)) deleted.set(key, await versionOf(record));
  }
  for (const [key, version] of nearestFirst(parents.map(({ deleted = {} }) => Object.entries(deleted)))) {
    if (!here.has(key) && !deleted.has(key)) deleted.set(key, version);
  }
  return Object.fromEntries([...deleted].slice(0, mostDeleted));
}

interface Side {
  data: SyncData;
  deleted: DeletedRecords | undefined;
  /** What users have decided there, and the other side doesn't know. */
  decided?: Pick<Decision, 'key'>[] | undefined;
}

/**
 * The past of a merge, with what one side still has as the other has deleted it. What has changed since is the user's to
 * decide. A record that the past itself has lost already was brought back on purpose, and the user is asked only if another
 * decision stands against that.
 */
export async function completeWithDeleted(pasts: SyncData[], one: Side, other: Side): Promise<SyncData[]> {
  const inPast = new Set(pasts.flatMap((past) => [...recordsIn(past).keys()]));
  const lostBefore = new Set(pasts.flatMap((past) => Object.keys(toldLineage(past)?.deleted ?? {})));
  const missing = [
    ...(await onlyIn(one, other, lostBefore)),
    ...(await onlyIn(other, one, lostBefore)),
  ].filter(([key]) => !inPast.has(key) || lostBefore.has(key));
  if (missing.length === 0) return pasts;
  return (pasts.length > 0 ? pasts : [emptyPast]).map((past) => {
    const completed = { ...past };
    for (const kind of recordLists) {
      const records = missing.filter(([key]) => key.startsWith(`${kind}/`)).map(([, record]) => record);
      const others = (past[kind] ?? []).filter(({ id }) => !records.some((record) => record.id === id));
      if (records.length > 0) completed[kind] = [...others, ...records];
    }
    return completed;
  });
}

async function onlyIn(
  side: Side,
  { data, deleted = {}, decided = [] }: Side,
  lostBefore: Set<string>,
): Promise<[key: string, record: SyncRecord][]> {
  const there = recordsIn(data);
  const isDecided = (about: string) => decided.some(({ key }) => key === '*' || key === about);
  const missing = [...recordsIn(side.data)].filter(
    ([key]) => !there.has(key) && Object.hasOwn(deleted, key) && (!lostBefore.has(key) || isDecided(key)),
  );
  return Promise.all(
    missing.map(async ([key, record]) => [
      key,
      !lostBefore.has(key) && deleted[key] === (await versionOf(record))
        ? record
        : { id: record.id, isOther: true },
    ]),
  );
}

/** Also those that one side has deleted. */
export function haveCommonRecords(one: Side, other: Side): boolean {
  const keysOf = ({ data, deleted = {} }: Side) => [...recordsIn(data).keys(), ...Object.keys(deleted)];
  const there = new Set(keysOf(other));
  return keysOf(one).some((key) => there.has(key));
}

/** A merge can give two versions the same time. Secrets stay out of it: a device keeps this unsealed. */
async function versionOf(record: SyncRecord): Promise<string> {
  const fields = ['updatedAt', ...namingFields, ...comparedFields];
  return (await sha256(JSON.stringify(fields.map((field) => record[field] ?? null)))).slice(0, 8);
}

/** By kind and id. */
export const recordsIn = (data: SyncData): Map<string, SyncRecord> =>
  new Map(
    recordLists.flatMap((kind) => (data[kind] ?? []).map((record) => [`${kind}/${record.id}`, record])),
  );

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

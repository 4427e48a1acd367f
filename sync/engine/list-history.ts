import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { ListHistory, SyncData, SyncEnvelope, VersionRange } from '#contract/ssh/sync-data.ts';

// Clients that don't know the optional lists upload snapshots without them. Whoever goes on from there uploads the lists
// as he last saw them, which may be older than what a third device had uploaded. So each snapshot tells which versions
// it may have missed, and what was deleted. A device that knows one of these versions joins its own lists with the
// cloud's instead of taking the older ones.

type Known = Pick<CloudSyncConfig, 'lastSyncVersion' | 'listHistory'>;

const optionalLists = ['networkProxies', 'terminalThemes', 'sftpFavoritePaths'] as const;

/** The newest ones: who comes back after more deletions than that may bring some records back. */
const mostDeleted = 1000;
const none: ListHistory = { missed: [], deleted: {}, present: {} };

export const lacksLists = (data: SyncData): boolean => optionalLists.some((name) => !data[name]);

/** Of a local library that is uploaded as it is. */
export const historyOfLocal = (known: Known, local: SyncData): ListHistory => ({
  missed: known.listHistory?.missed ?? [],
  deleted: deletedBefore(known, local),
  present: recordsIn(local),
});

/** Of the cloud's library, once it has replaced the local one. */
export function historyOfRemote(known: Known, remote: SyncEnvelope, data: SyncData): ListHistory {
  if (lacksLists(data)) return { ...none, ...known.listHistory, missed: missedAfter(known, remote, data) };
  return { ...none, ...data.listHistory, present: recordsIn(data) };
}

/** Of what local and cloud libraries were merged to. */
export function historyOfMerge(
  known: Known,
  remote: SyncEnvelope,
  sides: { local: SyncData; cloud: SyncData; merged: SyncData },
): ListHistory {
  const present = recordsIn(sides.merged);
  const deleted = { ...sides.cloud.listHistory?.deleted, ...deletedBefore(known, sides.local) };
  return { missed: missedAfter(known, remote, sides.cloud), deleted: without(deleted, present), present };
}

/** The cloud's lists were made without something that this device knows. */
export function isBehind(known: Known, { listHistory = none }: SyncData): boolean {
  const length = (ranges: VersionRange[]) => ranges.reduce((sum, [first, last]) => sum + last - first + 1, 0);
  return length(subtract(listHistory.missed, knownVersions(known))) < length(listHistory.missed);
}

/**
 * What stands for the common past of lists that have none: only what one side has deleted. All other records count as
 * new, so that none of them is lost.
 */
export function pastWithoutLists(known: Known, base: SyncData, local: SyncData, cloud: SyncData): SyncData {
  const past = { ...base };
  for (const name of optionalLists) {
    const pick = (data: SyncData, deleted: Record<string, number>) =>
      (data[name] ?? [])
        .filter(({ id }) => `${name}/${id}` in deleted)
        // Changed after the deletion, or before but unseen there: that is for the user to decide.
        .map((record) =>
          record.updatedAt === deleted[`${name}/${record.id}`] ? record : { ...record, isOther: true },
        );
    past[name] = [
      ...pick(cloud, deletedBefore(known, local)),
      ...pick(base, cloud.listHistory?.deleted ?? {}),
    ];
  }
  return past;
}

const recordsIn = (data: SyncData): Record<string, number> =>
  Object.fromEntries(
    optionalLists.flatMap((name) =>
      (data[name] ?? []).map(({ id, updatedAt }) => [`${name}/${id}`, Number(updatedAt)]),
    ),
  );

const deletedBefore = ({ listHistory = none }: Known, local: SyncData): Record<string, number> =>
  without({ ...listHistory.deleted, ...listHistory.present }, recordsIn(local));

/** The order is that of the deletions. */
const without = (records: Record<string, number>, present: Record<string, number>): Record<string, number> =>
  Object.fromEntries(
    Object.entries(records)
      .filter(([id]) => !(id in present))
      .slice(-mostDeleted),
  );

function missedAfter(known: Known, remote: Pick<SyncEnvelope, 'version'>, data: SyncData): VersionRange[] {
  if (!lacksLists(data)) return subtract(data.listHistory?.missed ?? [], knownVersions(known));
  const unseen: VersionRange = [known.lastSyncVersion + 1, remote.version - 1];
  return [...(known.listHistory?.missed ?? []), ...(unseen[0] <= unseen[1] ? [unseen] : [])];
}

const knownVersions = ({ lastSyncVersion, listHistory = none }: Known): VersionRange[] =>
  subtract([[1, lastSyncVersion]], listHistory.missed);

const subtract = (ranges: VersionRange[], cuts: VersionRange[]): VersionRange[] =>
  cuts.reduce(
    (left, [first, last]) =>
      left.flatMap(([from, to]) => {
        const parts: VersionRange[] = [
          [from, Math.min(to, first - 1)],
          [Math.max(from, last + 1), to],
        ];
        return parts.filter(([start, end]) => start <= end);
      }),
    ranges,
  );

import type { SyncRecord } from '#contract/ssh/sync-data.ts';
import type { Library, ListKind } from './library.ts';

const texts = (value: unknown): string[] =>
  (Array.isArray(value) ? value : [value]).filter((id): id is string => typeof id === 'string' && id !== '');

/** What each kind refers to. */
const references: Partial<Record<ListKind, [ListKind, (record: SyncRecord) => string[]][]>> = {
  hostGroups: [['hostGroups', ({ parentId }) => texts(parentId)]],
  hosts: [
    ['hostGroups', ({ groupId }) => texts(groupId)],
    ['credentials', ({ credentialId }) => texts(credentialId)],
    ['networkProxies', ({ proxyId }) => texts(proxyId)],
  ],
  snippets: [['snippetGroups', ({ groupId }) => texts(groupId)]],
};

/** The host that a favourite or a port forward belongs to. */
export const ownerOf = ({ scope, hostId }: Partial<SyncRecord> = {}): string =>
  String(hostId ?? /^host:(.*)/.exec(String(scope))?.[1] ?? '');

/** Hosts that this side has begun to use, without the others' knowing, each with the names of what uses it. */
export function findHostsUsedAnew(side: Library, others: Library[]): Map<string, string[]> {
  const usesOf = (record: Partial<SyncRecord> = {}) => [ownerOf(record), ...texts(record.jumpHostIds)];
  const used = (['hosts', 'portForwards', 'sftpFavoritePaths'] as const).flatMap((kind) =>
    [...side[kind]].flatMap(([key, record]) =>
      usesOf(record)
        .filter((id) => !others.some((other) => usesOf(other[kind].get(key)).includes(id)))
        .map((id) => ({ id, name: String(record.name || record.path || record.address) })),
    ),
  );
  const users = Map.groupBy(used, ({ id }) => id);
  return new Map([...users].map(([id, list]) => [id, list.map(({ name }) => name)]));
}

/**
 * One side has deleted what the other has begun to use: it comes back, as if the deletion had been refused. A reference
 * that the deleting side itself has left behind brings nothing back.
 */
export function restoreWhatIsUsed(
  merged: Library,
  sides: [Library, Library],
  settings: Record<string, unknown> | null,
): void {
  for (const id of bastionCredentials(settings)) {
    const credential = sides.map((side) => side.credentials.get(id)).find(Boolean);
    if (credential && !merged.credentials.has(id)) merged.credentials.set(id, credential);
  }
  for (let isWhole = false; !isWhole; ) {
    isWhole = true;
    for (const [kind, targets] of Object.entries(references) as [ListKind, (typeof references)['hosts']][]) {
      for (const [key, record] of merged[kind]) {
        for (const [targetKind, idsOf] of targets ?? []) {
          for (const id of idsOf(record)) {
            if (merged[targetKind].has(id)) continue;
            const keeper = sides.find((side) => side[targetKind].has(id));
            const deleter = sides.find((side) => side !== keeper);
            const left = deleter?.[kind].get(key);
            if (!keeper || (left && idsOf(left).includes(id))) continue;
            merged[targetKind].set(id, keeper[targetKind].get(id) as SyncRecord);
            isWhole = false;
          }
        }
      }
    }
  }
}

function bastionCredentials(settings: Record<string, unknown> | null): string[] {
  const { profiles } = (settings?.zorvane ?? {}) as { profiles?: unknown };
  return Array.isArray(profiles) ? profiles.flatMap((profile) => texts(profile?.credentialId)) : [];
}

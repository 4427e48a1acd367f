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
    ['hosts', ({ jumpHostIds }) => texts(jumpHostIds)],
  ],
  snippets: [['snippetGroups', ({ groupId }) => texts(groupId)]],
  portForwards: [['hosts', ({ hostId }) => texts(hostId)]],
  sftpFavoritePaths: [['hosts', ({ scope }) => hostOfScope(scope)]],
};

export const hostOfScope = (scope: unknown): string[] =>
  String(scope).startsWith('host:') ? [String(scope).slice(5)] : [];

/**
 * One side has deleted what the other has begun to use: it comes back, as if the deletion had been refused. A reference
 * that the deleting side itself has left behind brings nothing back, nor what refers to a host that the user has given up.
 */
export function restoreWhatIsUsed(
  merged: Library,
  sides: [Library, Library],
  settings: Record<string, unknown> | null,
  givenUpHosts: Set<string>,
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
            if (merged[targetKind].has(id) || (targetKind === 'hosts' && givenUpHosts.has(id))) continue;
            const keeper = sides.find((side) => side[targetKind].has(id));
            const deleter = sides.find((side) => side !== keeper);
            const left = deleter?.[kind].get(key);
            if (!keeper || (left && idsOf(left).includes(id))) continue;
            merged[targetKind].set(id, keeper[targetKind].get(id) as SyncRecord);
            if (targetKind === 'hosts') restoreFavourites(merged, keeper, id);
            isWhole = false;
          }
        }
      }
    }
  }
}

/** They were deleted with the host. */
function restoreFavourites(merged: Library, keeper: Library, hostId: string): void {
  for (const [key, favourite] of keeper.sftpFavoritePaths) {
    if (hostOfScope(favourite.scope).includes(hostId)) merged.sftpFavoritePaths.set(key, favourite);
  }
}

function bastionCredentials(settings: Record<string, unknown> | null): string[] {
  const { profiles } = (settings?.zorvane ?? {}) as { profiles?: unknown };
  return Array.isArray(profiles) ? profiles.flatMap((profile) => texts(profile?.credentialId)) : [];
}

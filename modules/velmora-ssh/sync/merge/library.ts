import type { SyncData, SyncKind, SyncRecord } from '#contract/ssh/sync-data.ts';
import { flattenGroups, joinGroups } from './group-tree.ts';
import { copyProxiesToHosts, separateProxies } from './host-proxies.ts';

export type ListKind = Exclude<SyncKind, 'settings'>;
export type Records = Map<string, SyncRecord>;

/** All records of a snapshot by what makes them the same on every device. */
export type Library = Record<ListKind, Records>;

/** Before hosts: what they refer to. */
export const listKinds: ListKind[] = [
  'hostGroups',
  'credentials',
  'networkProxies',
  'hosts',
  'snippetGroups',
  'snippets',
  'portForwards',
  'terminalThemes',
  'sftpFavoritePaths',
  'assetLogos',
];

const identities: Partial<Record<ListKind, (record: SyncRecord) => string>> = {
  assetLogos: ({ name }) => String(name),
  // Two devices can mark the same folder.
  sftpFavoritePaths: ({ scope, path }) => `${scope} ${path}`,
};

/**
 * A list that is missing says nothing: an older client has written the snapshot. The known library then stands in, which
 * for the cloud's snapshot is the base, as if nothing in the list had changed.
 */
export function readLibrary(data: SyncData, known: Library | null): Library {
  const read = (kind: ListKind): Records => {
    const list = data[kind] as SyncRecord[] | undefined;
    if (!list) return new Map(known?.[kind]);
    const identify = identities[kind] ?? (({ id }) => String(id));
    return new Map(list.map((record) => [identify(record), record]));
  };
  const library = Object.fromEntries(listKinds.map((kind) => [kind, read(kind)])) as Library;
  library.hostGroups = flattenGroups(data.hostGroups);
  separateProxies(library);
  return library;
}

/** What neither a snapshot nor its age tell counts as never seen: whatever a side has is its own then. */
export function readBase(data: SyncData, local: Library): Library {
  const base = readLibrary(data, local);
  for (const kind of listKinds) if (!data[kind]) base[kind].clear();
  return base;
}

export function writeLibrary(library: Library): Required<Pick<SyncData, ListKind>> {
  const lists = Object.fromEntries(listKinds.map((kind) => [kind, [...library[kind].values()]]));
  return {
    ...(lists as unknown as Required<Pick<SyncData, ListKind>>),
    hostGroups: joinGroups(library.hostGroups),
    hosts: copyProxiesToHosts(library),
  };
}

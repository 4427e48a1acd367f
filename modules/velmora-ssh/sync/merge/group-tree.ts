import type { SyncRecord } from '#contract/ssh/sync-data.ts';
import type { Records } from './library.ts';

/** Groups that know their parent ("" at the top) and their place among its children, in place of a tree. */
export function flattenGroups(tree: SyncRecord[], parentId = ''): Records {
  const groups: Records = new Map();
  for (const [position, { children, ...group }] of tree.entries()) {
    groups.set(group.id, { ...group, parentId, position });
    const below = flattenGroups((children as SyncRecord[] | undefined) ?? [], group.id);
    for (const [id, child] of below) groups.set(id, child);
  }
  return groups;
}

export function joinGroups(groups: Records): SyncRecord[] {
  const below = Map.groupBy(groups.values(), ({ parentId }) =>
    groups.has(String(parentId)) ? String(parentId) : '',
  );
  const join = (parent: string): SyncRecord[] =>
    (below.get(parent) ?? [])
      .toSorted((first, second) => Number(first.position) - Number(second.position))
      .map(({ parentId, position, ...group }) => {
        const children = join(group.id);
        return children.length > 0 ? { ...group, children } : group;
      });
  return join('');
}

/** Those that two moves have put below each other. */
export function findCircle(groups: Records): string[] {
  for (const start of groups.keys()) {
    const way: string[] = [];
    for (let id = start; groups.has(id); id = String(groups.get(id)?.parentId)) {
      if (way.includes(id)) return way.slice(way.indexOf(id)).sort();
      way.push(id);
    }
  }
  return [];
}

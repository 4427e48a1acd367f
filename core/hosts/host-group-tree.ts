/** A missing list of children is an empty one. */
export interface HostGroup {
  id: string;
  name: string;
  children?: HostGroup[];
}

export interface HostGroupPathEntry {
  group: HostGroup;
  /** The names from the top level down to the group, joined by "/". */
  path: string;
  /** 0 at the top level. */
  depth: number;
}

type Tree = readonly HostGroup[];

/** Every group of every level, by id. */
export function flattenHostGroups(tree: Tree): Map<string, HostGroup> {
  const groups = new Map<string, HostGroup>();
  const add = (group: HostGroup) => {
    groups.set(group.id, group);
    group.children?.forEach(add);
  };
  tree.forEach(add);
  return groups;
}

/** Each group comes before its children. One without a name counts as no level. */
export const flattenHostGroupsToArray = (tree: Tree, parents: string[] = []): HostGroupPathEntry[] =>
  tree.flatMap((group) => {
    const name = group.name.trim();
    const names = name ? [...parents, name] : parents;
    const entry = { group, path: names.join('/'), depth: parents.length };
    return [entry, ...flattenHostGroupsToArray(group.children ?? [], names)];
  });

export const findHostGroup = (tree: Tree, id: string): HostGroup | null =>
  flattenHostGroups(tree).get(id) ?? null;

/** Empty for a group at the top level, null for one that isn't there. */
export function findHostGroupParentId(tree: Tree, id: string): string | null {
  if (tree.some((group) => group.id === id)) return '';
  for (const parent of flattenHostGroups(tree).values()) {
    if (parent.children?.some((child) => child.id === id)) return parent.id;
  }
  return null;
}

/** Its own id, and those of everything below it. */
export const collectHostGroupIds = (group: HostGroup): string[] => [...flattenHostGroups([group]).keys()];

export const siblingHostGroups = (tree: Tree, parentId = ''): Tree =>
  parentId ? (findHostGroup(tree, parentId)?.children ?? []) : tree;

/** Puts it last below its parent. With a parent that isn't there it goes nowhere. */
export function insertHostGroup(tree: Tree, group: HostGroup, parentId = ''): HostGroup[] {
  if (!parentId) return [...tree, group];
  return tree.map((node) => {
    const children = insertHostGroup(node.children ?? [], group, parentId);
    return { ...node, children: node.id === parentId ? [...children, group] : children };
  });
}

export const renameHostGroupInTree = (tree: Tree, id: string, name: string): HostGroup[] =>
  tree.map((node) =>
    node.id === id
      ? { ...node, name }
      : { ...node, children: renameHostGroupInTree(node.children ?? [], id, name) },
  );

/** Everything below it goes too. */
export const removeHostGroupFromTree = (tree: Tree, id: string): HostGroup[] =>
  tree
    .filter((node) => node.id !== id)
    .map((node) => ({ ...node, children: removeHostGroupFromTree(node.children ?? [], id) }));

/** Takes everything below it along. The parent must be there, and outside the moved group. */
export function moveHostGroupInTree(tree: Tree, id: string, parentId = ''): Tree {
  const group = findHostGroup(tree, id);
  return group ? insertHostGroup(removeHostGroupFromTree(tree, id), group, parentId) : tree;
}

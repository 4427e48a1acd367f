/*
 * Lists, creates, edits and deletes host groups. Each change loads the whole tree, checks the
 * request against it, builds a new tree with the helpers and writes it as the last step, so a
 * refused request leaves the stored groups alone. Deleting also moves the hosts of the removed
 * groups, before the tree without them is written.
 */
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { AppError } from '#core/errors/app-error.ts';
import type { Opened } from '#core/local-data/edit-conflict.ts';
import { localDataMutation } from '#core/local-data/local-data-mutation.ts';
import { mergeEdit } from '#core/local-data/merge-edit.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { isSameName, listHostGroupsInternal, writeHostGroups } from './host-group-records.ts';
import {
  collectHostGroupIds,
  findHostGroup,
  findHostGroupParentId,
  type HostGroup,
  insertHostGroup,
  moveHostGroupInTree,
  removeHostGroupFromTree,
  renameHostGroupInTree,
  siblingHostGroups,
} from './host-group-tree.ts';
import { moveHostsOfGroups } from './host-records.ts';

/**
 * Each value completes the key of a translated text, so a new code needs a text of the same name.
 */
type HostGroupErrorCode =
  | 'nameRequired'
  | 'parentNotFound'
  | 'duplicateName'
  | 'groupNotFound'
  | 'invalidParent'
  | 'destinationInvalid';

/**
 * As an AppError without a cause it is shown with its own text and isn't reported as unexpected.
 * Callers can tell the cases apart by `code`.
 */
class HostGroupStorageError extends AppError {
  override name = 'HostGroupStorageError';
  readonly code: HostGroupErrorCode;

  constructor(code: HostGroupErrorCode) {
    super(`hosts:groupManagement.errors.${code}`);
    this.code = code;
  }
}

export async function listHostGroups(): Promise<HostGroup[]> {
  return listHostGroupsInternal(await openVelmoraDatabase());
}

/**
 * The name is checked first, then the parent, then duplicates: a blank name below an unknown
 * parent is refused with "nameRequired".
 */
export const createHostGroup = localDataMutation(
  async (handle, name: string, parentId: string = ''): Promise<HostGroup> => {
    const tree = await listHostGroupsInternal(handle);
    const group: HostGroup = { id: createVelmoraId(), name: requireName(name) };
    requireParent(tree, parentId);
    requireUniqueName(tree, group, parentId);
    await writeHostGroups(handle, insertHostGroup(tree, group, parentId));
    return group;
  },
);

interface HostGroupInput {
  name: string;
  /** Empty: the top level. */
  parentId: string;
}

/** A group that stays below its parent keeps its place. For `opened` see `mergeEdit`. */
export const updateHostGroup = localDataMutation(
  async (handle, id: string, given: HostGroupInput, opened?: Opened<HostGroupInput>): Promise<void> => {
    const tree = await listHostGroupsInternal(handle);
    // Only an edit that brings `opened` may go on without its group. Otherwise a missing group is
    // refused here, before the name is looked at.
    const group = opened ? findHostGroup(tree, id) : requireGroup(tree, id);
    const storedParentId = findHostGroupParentId(tree, id) ?? '';
    const input = { name: requireName(given.name), parentId: given.parentId };
    const stored = group && { name: group.name, parentId: storedParentId };
    const { name, parentId } = mergeEdit(stored, opened, input);
    requireParent(tree, parentId);
    // The group has gone since the edit was opened, and the merge let the edit through. It is
    // added again under its old id, last below its parent and without its former subgroups.
    if (!group) {
      requireUniqueName(tree, { id, name }, parentId);
      await writeHostGroups(handle, insertHostGroup(tree, { id, name }, parentId));
      return;
    }
    // A move takes the group out with everything below it and then looks for the parent in what
    // remains. With "db" below "ops", moving "ops" into "db" would find no parent, and both would
    // be lost.
    if (collectHostGroupIds(group).includes(parentId)) throw new HostGroupStorageError('invalidParent');
    requireUniqueName(tree, { id, name }, parentId);
    // Renamed first, because the move takes the group from the tree it is given; from the old tree
    // it would bring back the old name.
    const renamed = renameHostGroupInTree(tree, id, name);
    const isMoved = parentId !== storedParentId;
    await writeHostGroups(handle, isMoved ? moveHostGroupInTree(renamed, id, parentId) : renamed);
  },
);

/** Its subgroups go with it. Their hosts move behind those of the destination; without one they are in no group. */
export const deleteHostGroup = localDataMutation(
  async (handle, id: string, destinationId: string = ''): Promise<void> => {
    const tree = await listHostGroupsInternal(handle);
    const deleted = collectHostGroupIds(requireGroup(tree, id));
    const isDestination = !destinationId || findHostGroup(tree, destinationId);
    // A destination among the deleted groups would leave the hosts pointing to a group that is
    // removed right after.
    if (!isDestination || deleted.includes(destinationId))
      throw new HostGroupStorageError('destinationInvalid');
    await moveHostsOfGroups(handle, deleted, destinationId);
    await writeHostGroups(handle, removeHostGroupFromTree(tree, id));
  },
);

function requireGroup(tree: readonly HostGroup[], id: string): HostGroup {
  const group = findHostGroup(tree, id);
  if (!group) throw new HostGroupStorageError('groupNotFound');
  return group;
}

function requireName(name: string): string {
  if (!name.trim()) throw new HostGroupStorageError('nameRequired');
  return name.trim();
}

function requireParent(tree: readonly HostGroup[], parentId: string): void {
  if (parentId && !findHostGroup(tree, parentId)) throw new HostGroupStorageError('parentNotFound');
}

/**
 * Only siblings count, so two groups may share a name below different parents. The group itself is
 * left out, which lets "Ops" be respelled as "ops".
 */
function requireUniqueName(tree: readonly HostGroup[], group: HostGroup, parentId: string): void {
  const others = siblingHostGroups(tree, parentId).filter(({ id }) => id !== group.id);
  if (others.some(({ name }) => isSameName(name, group.name))) {
    throw new HostGroupStorageError('duplicateName');
  }
}

/*
 * Keeps the host groups as one JSON value, so a change reads the whole tree and writes it back
 * whole. Names are compared without regard to case or outer spaces.
 */
import type { DatabaseHandle } from '#contract/platform/database.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { areSoundGroups } from '#core/database/sound-records.ts';
import { AppError } from '#core/errors/app-error.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { type HostGroup, insertHostGroup } from './host-group-tree.ts';

export const hostGroupsKey = 'host_groups';

export const listHostGroupsInternal = (handle: DatabaseHandle): Promise<HostGroup[]> =>
  getJSONValue(handle, hostGroupsKey, []);

/** The id of the group with this name at the top level, made when it is missing. Empty for an empty name. */
export async function ensureRootHostGroup(handle: DatabaseHandle, name: string): Promise<string> {
  const wanted = name.trim();
  if (!wanted) return '';
  const tree = await listHostGroupsInternal(handle);
  // Only the top level is searched. A subgroup of the same name doesn't count: with "Web" below
  // "Ops", asking for "web" makes a new group at the root.
  const existing = tree.find((group) => isSameName(group.name, wanted));
  if (existing) return existing.id;
  const created: HostGroup = { id: createVelmoraId(), name: wanted };
  await writeHostGroups(handle, insertHostGroup(tree, created));
  return created.id;
}

export async function writeHostGroups(handle: DatabaseHandle, tree: readonly HostGroup[]): Promise<void> {
  // Checked before the write, so a refused tree leaves the stored one as it was.
  if (!areSoundGroups(tree)) throw new AppError('hosts:groupManagement.errors.tooLarge');
  await setJSONValue(handle, hostGroupsKey, tree);
}

export const isSameName = (first: string, second: string): boolean =>
  first.trim().toLowerCase() === second.trim().toLowerCase();

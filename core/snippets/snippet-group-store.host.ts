import { type PayloadRow, parsePayloads } from '#core/database/payload.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import type { Opened } from '#core/local-data/edit-conflict.ts';
import { localDataMutation } from '#core/local-data/local-data-mutation.ts';
import { mergeEdit } from '#core/local-data/merge-edit.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { SnippetGroupStorageError } from './snippet-group-storage-error.ts';
import {
  getSnippetGroupInternal,
  listSnippetGroupsInternal,
  nextSnippetOrder,
  type Snippet,
  type SnippetGroup,
  writeSnippet,
  writeSnippetGroup,
} from './snippet-records.ts';

export async function listSnippetGroups(): Promise<SnippetGroup[]> {
  return listSnippetGroupsInternal(await openVelmoraDatabase());
}

export async function getSnippetGroup(id: string): Promise<SnippetGroup | null> {
  return getSnippetGroupInternal(await openVelmoraDatabase(), id);
}

export const createSnippetGroup = localDataMutation(async (handle, name: string): Promise<SnippetGroup> => {
  const wanted = requireName(name);
  const groups = await listSnippetGroupsInternal(handle);
  requireUniqueName(groups, wanted);
  const now = Date.now();
  const group = { id: createVelmoraId(), name: wanted, order: groups.length, createdAt: now, updatedAt: now };
  await writeSnippetGroup(handle, group);
  return group;
});

type GroupName = Pick<SnippetGroup, 'name'>;

/** For `opened` see `mergeEdit`. */
export const updateSnippetGroup = localDataMutation(
  async (handle, id: string, given: GroupName, opened?: Opened<GroupName>): Promise<SnippetGroup> => {
    const name = requireName(given.name);
    const stored = await getSnippetGroupInternal(handle, id);
    if (!stored && !opened) throw new SnippetGroupStorageError('groupNotFound');
    const { name: wanted } = mergeEdit(stored, opened, { name });
    const groups = await listSnippetGroupsInternal(handle);
    requireUniqueName(
      groups.filter((group) => group.id !== id),
      wanted,
    );
    const updatedAt = Date.now();
    const missing = { id, order: groups.length, createdAt: updatedAt };
    const group = { ...(stored ?? missing), name: wanted, updatedAt };
    await writeSnippetGroup(handle, group);
    return group;
  },
);

/** Its snippets are in no group then, behind those that already were. */
export const deleteSnippetGroup = localDataMutation(async (handle, id: string): Promise<void> => {
  if (!(await getSnippetGroupInternal(handle, id))) throw new SnippetGroupStorageError('groupNotFound');
  const sql = 'SELECT payload FROM snippets WHERE groupId = ? ORDER BY orderIndex, createdAt';
  const snippets = parsePayloads<Snippet>(await handle.all<PayloadRow>(sql, [id]));
  const first = await nextSnippetOrder(handle, '');
  const updatedAt = Date.now();
  await Promise.all(
    snippets.map((snippet, index) =>
      writeSnippet(handle, { ...snippet, groupId: '', order: first + index, updatedAt }),
    ),
  );
  await handle.run('DELETE FROM snippet_groups WHERE id = ?', [id]);
});

function requireName(name: string): string {
  if (!name.trim()) throw new SnippetGroupStorageError('nameRequired');
  return name.trim();
}

function requireUniqueName(groups: SnippetGroup[], name: string): void {
  if (groups.some((other) => other.name.trim().toLowerCase() === name.toLowerCase())) {
    throw new SnippetGroupStorageError('duplicateName');
  }
}

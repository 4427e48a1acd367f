import { type PayloadRow, parsePayloads } from '#core/database/payload.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import type { Opened } from '#core/local-data/edit-conflict.ts';
import { localDataMutation, notSynced } from '#core/local-data/local-data-mutation.ts';
import { mergeEdit } from '#core/local-data/merge-edit.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { SnippetGroupStorageError } from './snippet-group-storage-error.ts';
import {
  getSnippetGroupInternal,
  getSnippetInternal,
  nextSnippetOrder,
  type Snippet,
  writeSnippet,
} from './snippet-records.ts';

/** What is not given keeps what is stored. */
export interface SnippetInput extends Pick<Snippet, 'name' | 'content'> {
  id?: string | undefined;
  groupId?: string | undefined;
  hostIds?: string[] | undefined;
  hostGroupIds?: string[] | undefined;
  manualExecute?: boolean | undefined;
}

/** Group by group, then those that are in none. */
export async function listSnippets(): Promise<Snippet[]> {
  const database = await openVelmoraDatabase();
  return parsePayloads(
    await database.all<PayloadRow>(
      `SELECT snippet.payload FROM snippets AS snippet
       LEFT JOIN snippet_groups AS snippet_group ON snippet_group.id = snippet.groupId
       ORDER BY snippet_group.id IS NULL, snippet_group.orderIndex, snippet_group.createdAt, snippet_group.id,
         snippet.orderIndex, snippet.createdAt`,
    ),
  );
}

export async function getSnippet(id: string): Promise<Snippet | null> {
  return getSnippetInternal(await openVelmoraDatabase(), id);
}

/**
 * Creates a snippet, or changes the one with the input's id. In another group it comes last. For `opened` see
 * `mergeEdit`.
 */
export const saveSnippet = localDataMutation(
  async (handle, given: SnippetInput, opened?: Opened<SnippetInput>): Promise<Snippet> => {
    const stored = given.id ? await getSnippetInternal(handle, given.id) : null;
    const input = mergeEdit(stored, opened, given);
    let groupId = input.groupId ?? stored?.groupId ?? '';
    if (groupId && !(await getSnippetGroupInternal(handle, groupId))) {
      // Only a group that the user has just chosen has to be there.
      if (given.groupId !== opened?.content.groupId) throw new SnippetGroupStorageError('groupNotFound');
      groupId = '';
    }
    const staysInGroup = stored && (stored.groupId ?? '') === groupId;
    const now = Date.now();
    const snippet: Snippet = {
      ...stored,
      id: stored?.id || input.id || createVelmoraId(),
      name: input.name.trim(),
      content: input.content,
      groupId,
      hostIds: input.hostIds ?? stored?.hostIds ?? [],
      hostGroupIds: input.hostGroupIds ?? stored?.hostGroupIds ?? [],
      order: staysInGroup ? stored.order : await nextSnippetOrder(handle, groupId),
      manualExecute: input.manualExecute ?? stored?.manualExecute ?? false,
      createdAt: stored?.createdAt ?? now,
      updatedAt: now,
    };
    await writeSnippet(handle, snippet);
    return snippet;
  },
);

/** Puts it last in the group; an empty id takes it out of any. False: it was there already. */
export const moveSnippetToGroup = localDataMutation(async (handle, id: string, groupId: string = '') => {
  const snippet = await getSnippetInternal(handle, id);
  if (!snippet) throw new SnippetGroupStorageError('snippetNotFound');
  if (groupId && !(await getSnippetGroupInternal(handle, groupId))) {
    throw new SnippetGroupStorageError('destinationInvalid');
  }
  if ((snippet.groupId ?? '') === groupId) return notSynced<boolean>(false);
  const order = await nextSnippetOrder(handle, groupId);
  await writeSnippet(handle, { ...snippet, groupId, order, updatedAt: Date.now() });
  return true;
});

export const deleteSnippet = localDataMutation(async (handle, id: string): Promise<void> => {
  await handle.run('DELETE FROM snippets WHERE id = ?', [id]);
});

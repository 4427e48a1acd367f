import type { DatabaseHandle } from '#contract/platform/database.ts';
import { type PayloadRow, parsePayload, parsePayloads } from '#core/database/payload.ts';
import { writeRecord } from '#core/database/write-record.ts';

/** A saved command. Fields that newer clients have added are kept. */
export interface Snippet {
  id: string;
  name: string;
  content: string;
  /** Empty: in no group. After a sync it may name one that isn't there. */
  groupId: string;
  /** Kept for other clients, as is the next one. */
  hostIds: string[];
  hostGroupIds: string[];
  /** Position in the group. */
  order: number;
  /** The terminal types it without running it. */
  manualExecute: boolean;
  createdAt: number;
  updatedAt: number;
}

export interface SnippetGroup {
  id: string;
  name: string;
  order: number;
  createdAt: number;
  updatedAt: number;
}

export async function getSnippetInternal(handle: DatabaseHandle, id: string): Promise<Snippet | null> {
  return parsePayload(await handle.first<PayloadRow>('SELECT payload FROM snippets WHERE id = ?', [id]));
}

export async function getSnippetGroupInternal(
  handle: DatabaseHandle,
  id: string,
): Promise<SnippetGroup | null> {
  const sql = 'SELECT payload FROM snippet_groups WHERE id = ?';
  return parsePayload(await handle.first<PayloadRow>(sql, [id]));
}

export async function listSnippetGroupsInternal(handle: DatabaseHandle): Promise<SnippetGroup[]> {
  const sql = 'SELECT payload FROM snippet_groups ORDER BY orderIndex, createdAt';
  return parsePayloads(await handle.all<PayloadRow>(sql));
}

export async function writeSnippet(handle: DatabaseHandle, snippet: Snippet): Promise<void> {
  const { name, groupId, order, createdAt, updatedAt } = snippet;
  const place = { groupId: groupId ?? '', orderIndex: order ?? 0 };
  await writeRecord(handle, 'snippets', snippet, { name, ...place, createdAt, updatedAt });
}

export async function writeSnippetGroup(handle: DatabaseHandle, group: SnippetGroup): Promise<void> {
  const { name, order, createdAt, updatedAt } = group;
  await writeRecord(handle, 'snippet_groups', group, { name, orderIndex: order ?? 0, createdAt, updatedAt });
}

/** The position behind the last snippet of a group. */
export async function nextSnippetOrder(handle: DatabaseHandle, groupId: string): Promise<number> {
  const sql = 'SELECT max(orderIndex) AS last FROM snippets WHERE groupId = ?';
  const row = await handle.first<{ last: number | null }>(sql, [groupId]);
  return (row?.last ?? -1) + 1;
}

import { isAIConversation } from '#ai/agent/agent-records.ts';
import { asPlainRecord } from '#contract/plain-record.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { AIConversation } from '#contract/ssh/agent-conversation.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { type PayloadRow, parsePayload } from '#core/database/payload.ts';
import { createTurns } from '#platform/turns.ts';
import { type AIConversationScope, conversationScope } from './conversation-scope.ts';
import { deriveAIConversationPreview, deriveAIConversationTitle, readTitle } from './conversation-texts.ts';

const activeIdsKey = 'ai_active_conversations_v2';
/** In the place of an id: the next chat of the scope begins a conversation. */
const beginNew = '__new__';

/** Adds a conversation or its newer state. A title that it was given once stays. */
export async function storeConversation(handle: DatabaseHandle, record: AIConversation): Promise<void> {
  const { id, createdAt, agentModel = '' } = record;
  const known = await handle.first<{ title: string; updatedAt: number }>(
    'SELECT title, updatedAt FROM ai_conversations WHERE id = ?',
    [id],
  );
  const { title: _former, messages, ...rest } = record;
  const title = readTitle(known?.title) || deriveAIConversationTitle(record);
  const updatedAt = Math.max(known?.updatedAt ?? 0, record.updatedAt);
  const facts = JSON.stringify({ ...rest, ...(title && { title }), updatedAt });
  const payload = `{"messages":[${await stringifyInTurns(messages)}],${facts.slice(1)}`;
  const scope = conversationScope(record);
  const { scopeType, scopeTargetId } = scope;
  await handle.run(
    `INSERT OR REPLACE INTO ai_conversations
      (id, scopeType, scopeTargetId, title, preview, agentModel, createdAt, updatedAt, payload)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      ...[id, scopeType, scopeTargetId, title, deriveAIConversationPreview(record)],
      ...[agentModel, createdAt, updatedAt, payload],
    ],
  );
  // Another one that the user has gone on to stays in front.
  if (!(await readActiveId(handle, scope))) await writeActiveId(handle, scope, id);
}

/** Answers can be long: others have their turns between two messages. */
async function stringifyInTurns(messages: AIConversation['messages']): Promise<string[]> {
  const letOthersWork = createTurns();
  const texts: string[] = [];
  for (const message of messages) {
    texts.push(JSON.stringify(message));
    await letOthersWork();
  }
  return texts;
}

/** Null where the next chat begins a conversation. */
export async function readActiveId(
  handle: DatabaseHandle,
  scope: AIConversationScope,
): Promise<string | null> {
  const id = (await readActiveIds(handle))[keyOf(scope)];
  return id && id !== beginNew ? id : null;
}

/** Whether the user, or a chat of his, has ever decided which conversation is in front. */
export const wasChosen = async (handle: DatabaseHandle, scope: AIConversationScope): Promise<boolean> =>
  keyOf(scope) in (await readActiveIds(handle));

export async function writeActiveId(
  handle: DatabaseHandle,
  scope: AIConversationScope,
  id: string | null,
): Promise<void> {
  const ids = { ...(await readActiveIds(handle)), [keyOf(scope)]: id || beginNew };
  await setJSONValue(handle, activeIdsKey, ids);
}

/** Of deleted conversations; without ids, of all. */
export async function forgetActiveIds(handle: DatabaseHandle, id?: string): Promise<void> {
  const changed = Object.entries(await readActiveIds(handle)).map(([scope, active]) => [
    scope,
    id === undefined || active === id ? beginNew : active,
  ]);
  await setJSONValue(handle, activeIdsKey, Object.fromEntries(changed));
}

/** Null for a damaged one. */
export function readConversation(row: PayloadRow | null): AIConversation | null {
  const record = parsePayload(row);
  if (!isAIConversation(record)) return null;
  const title = deriveAIConversationTitle(record);
  return title ? { ...record, title } : record;
}

async function readActiveIds(handle: DatabaseHandle): Promise<Record<string, string>> {
  const stored = asPlainRecord(await getJSONValue(handle, activeIdsKey, {}));
  return Object.fromEntries(
    Object.entries(stored).filter((entry): entry is [string, string] => {
      return typeof entry[1] === 'string' && entry[1] !== '';
    }),
  );
}

const keyOf = ({ scopeType, scopeTargetId }: AIConversationScope): string => `${scopeType}:${scopeTargetId}`;

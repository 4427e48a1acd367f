/*
 * Reads and changes the stored conversations and the choice of which one is in front in a scope.
 * Whatever touches the database here first waits for the earlier conversation to be taken over.
 * Changes pass through one wrapper, which runs them as a local data mutation and then signals them
 * to listeners; reads use the handle directly. SQL cuts message lists by position, so a caller can
 * load the end of a long conversation first and fetch earlier ranges later.
 */
import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { AIConversation, MessageRecord } from '#contract/ssh/agent-conversation.ts';
import type { PayloadRow } from '#core/database/payload.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { reportError } from '#core/errors/report-error.ts';
import { localDataMutation, notSynced } from '#core/local-data/local-data-mutation.ts';
import { conversationsChanged } from './conversation-changes.ts';
import {
  forgetActiveIds,
  readActiveId,
  readConversation,
  storeConversation,
  wasChosen,
  writeActiveId,
} from './conversation-records.ts';
import {
  type AIConversationScope,
  conversationScope,
  globalAIConversationScope,
} from './conversation-scope.ts';
import { compactText, deriveAIConversationTitle, readTitle } from './conversation-texts.ts';
import { migrateEarlierConversation } from './migrate-earlier-conversation.ts';

// Conversations stay on this device. While an agent works on one, the host stores what comes to it.

/** What lists show. */
export interface AIConversationSummary extends AIConversationScope {
  id: string;
  /** Empty when nothing was asked yet. */
  title: string;
  preview: string;
  agentModel: string;
  createdAt: number;
  updatedAt: number;
}

/** Newest first; of all scopes without one. */
export async function listAIConversations(scope?: AIConversationScope): Promise<AIConversationSummary[]> {
  const database = await openConversations();
  const [where, parameters] = scope ? inScope(scope) : ['', []];
  const rows = await database.all<SummaryRow>(
    `SELECT ${summaryColumns} FROM ai_conversations ${where} ORDER BY updatedAt DESC`,
    parameters,
  );
  return rows.map(readSummary);
}

export async function getAIConversation(id: string): Promise<AIConversation | null> {
  return readConversation(await findPayload(await openConversations(), id));
}

/** Null also where the next chat begins a conversation. */
export const getActiveAIConversationId = async (
  scope: AIConversationScope = globalAIConversationScope,
): Promise<string | null> => readActiveId(await openConversations(), conversationScope(scope));

interface ConversationEnd {
  /** With its last messages only. */
  conversation: AIConversation;
  /** How many came before them. */
  earlier: number;
}

/** Of the one in front, which may be a terminal's in the console, or of the newest where nothing was ever chosen. */
export async function getActiveAIConversation(
  scope: AIConversationScope = globalAIConversationScope,
  count = 100,
): Promise<ConversationEnd | null> {
  const database = await openConversations();
  const normalized = conversationScope(scope);
  const id = await readActiveId(database, normalized);
  // No id has two meanings. If a choice was stored, the next chat is to begin anew; if there was
  // none, the newest conversation is looked up below.
  if (!id && (await wasChosen(database, normalized))) return null;
  // The console may have a terminal's conversation in front, so a chosen id is looked up there
  // without its scope. In a terminal's scope, an id that belongs to another host finds nothing.
  const isAny = id !== null && normalized.scopeType === 'global';
  // The condition that is always true gives the query a WHERE to which its further conditions can
  // be added.
  const [where, parameters] = isAny ? ['WHERE true', []] : inScope(normalized);
  // The placeholders are bound in the order of the text: scope, id, count. With 10 messages and a
  // count of 3, the places 7 to 9 are read; with fewer messages than the count, the start is
  // negative and all of them match.
  const found = await database.first<{ payload: string; messages: string; total: number }>(
    `WITH found AS (
      SELECT payload, json_array_length(payload, '$.messages') AS total FROM ai_conversations
      ${where} AND ${id ? 'id = ?' : 'true'} AND json_valid(payload) ORDER BY updatedAt DESC LIMIT 1
    )
    SELECT json_remove(payload, '$.messages') AS payload, total, ${messagesFrom('total - ?', 'total')} AS messages
    FROM found`,
    [...parameters, ...(id ? [id] : []), count],
  );
  if (!found) return null;
  const { total, messages, payload } = found;
  // Puts the cut list back in by joining text: the opening brace of the payload gives way to one
  // that starts with the messages, so the other fields follow after the comma.
  const conversation = readConversation({ payload: `{"messages":${messages},${payload.slice(1)}` });
  if (!conversation) return null;
  // The newest one becomes the chosen one, so that saving another later does not move it from the
  // front. This writes and signals a change although the caller merely reads.
  if (!id) await setActiveAIConversationId(conversation.id, normalized);
  return { conversation, earlier: Math.max(0, total - count) };
}

/** By their places in the conversation; without the one at `end`. */
export async function getAIMessages(id: string, start: number, end: number): Promise<MessageRecord[]> {
  const database = await openConversations();
  const row = await database.first<{ messages: string }>(
    `SELECT ${messagesFrom('?', '?')} AS messages FROM ai_conversations WHERE id = ? AND json_valid(payload)`,
    [start, end, id],
  );
  // An unknown id or a payload that is not valid JSON gives an empty list.
  return row ? JSON.parse(row.messages) : [];
}

/**
 * The bounds become part of the SQL, so they must be placeholders or column expressions, with
 * their values bound by the caller. Places count from zero. The inner json() keeps messages as
 * objects; without it they would be collected as strings.
 */
const messagesFrom = (start: string, end: string): string =>
  `(SELECT json_group_array(json(value)) FROM json_each(payload, '$.messages') WHERE key >= ${start} AND key < ${end})`;

/** Null: the next chat of the scope begins a conversation. */
export const setActiveAIConversationId = tellingOfIt(
  (handle, id: string | null, scope: AIConversationScope = globalAIConversationScope) =>
    writeActiveId(handle, conversationScope(scope), id),
);

export const saveAIConversation = tellingOfIt(storeConversation);

/** An empty title changes nothing. */
export const renameAIConversation = tellingOfIt(async (handle, id: string, text: string): Promise<void> => {
  const title = compactText(text, 80);
  const row = title ? await findPayload(handle, id) : null;
  if (!row) return;
  const updatedAt = Date.now();
  const record = readConversation(row);
  // The title is kept twice, in its column and in the payload. A damaged payload is written back
  // as it was, so the new title still reaches the lists.
  const payload = record ? JSON.stringify({ ...record, title, updatedAt }) : row.payload;
  await handle.run('UPDATE ai_conversations SET title = ?, updatedAt = ?, payload = ? WHERE id = ?', [
    ...[title, updatedAt, payload, id],
  ]);
});

/** All of them without an id. Their agents have ended: they would bring them back. */
export const removeAIConversations = tellingOfIt(async (handle, id?: string): Promise<void> => {
  if (id === undefined) await handle.run('DELETE FROM ai_conversations');
  else await handle.run('DELETE FROM ai_conversations WHERE id = ?', [id]);
  // Where a deleted one was in front, the next chat begins a conversation instead of falling back
  // to the newest.
  await forgetActiveIds(handle, id);
});

/**
 * Gives a change its handle and tells listeners once it is done. If the work fails, the error goes
 * to the caller and no signal is sent.
 */
function tellingOfIt<Arguments extends unknown[]>(
  work: (handle: DatabaseHandle, ...args: Arguments) => Promise<void>,
): (...args: Arguments) => Promise<void> {
  const change = localDataMutation(async (handle, ...args: Arguments) =>
    notSynced(await work(handle, ...args)),
  );
  return async (...args) => {
    await openConversations();
    await change(...args);
    conversationsChanged.emit();
  };
}

/**
 * Shared by all callers, so that those who come at the same time wait for one takeover.
 */
let migrating: Promise<void> | null = null;

async function openConversations(): Promise<DatabaseHandle> {
  const database = await openVelmoraDatabase();
  // A failure is reported and does not block the database. Clearing the promise lets the next call
  // try again.
  migrating ??= migrateEarlierConversation().catch((error) => {
    migrating = null;
    reportError(error);
  });
  await migrating;
  return database;
}

const findPayload = (handle: DatabaseHandle, id: string): Promise<PayloadRow | null> =>
  handle.first<PayloadRow>('SELECT payload FROM ai_conversations WHERE id = ?', [id]);

/**
 * The scope is normalized first, so " h1 " finds the conversations of "h1".
 */
function inScope(scope: AIConversationScope): [where: string, parameters: string[]] {
  const { scopeType, scopeTargetId } = conversationScope(scope);
  return ['WHERE scopeType = ? AND scopeTargetId = ?', [scopeType, scopeTargetId]];
}

/** Earlier versions put the addresses of mentions into titles: only then the record itself is needed. */
const summaryColumns = `id, scopeType, scopeTargetId, title, preview, agentModel, createdAt, updatedAt,
  CASE WHEN title LIKE '%velmora://mention/%' THEN payload END AS payload`;

type SummaryRow = AIConversationSummary & { payload: string | null };

function readSummary({ payload, ...row }: SummaryRow): AIConversationSummary {
  // Without a readable record the title comes from its column, so one damaged payload does not
  // break the list.
  const record = payload === null ? null : readConversation({ payload });
  return {
    ...row,
    scopeType: row.scopeType === 'terminal' ? 'terminal' : 'global',
    title: record ? deriveAIConversationTitle(record) : readTitle(row.title),
    preview: compactText(row.preview, 120),
  };
}

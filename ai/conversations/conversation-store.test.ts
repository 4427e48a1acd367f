import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { AIConversation } from '#contract/ssh/agent-conversation.ts';
import { setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { continueInConsole } from './continue-in-console.ts';
import type { AIConversationScope } from './conversation-scope.ts';
import {
  getActiveAIConversation,
  getActiveAIConversationId,
  getAIConversation,
  getAIMessages,
  listAIConversations,
  removeAIConversations,
  renameAIConversation,
  saveAIConversation,
  setActiveAIConversationId,
} from './conversation-store.host.ts';
import { clearAllAIConversations, deleteAIConversation } from './delete-conversations.host.ts';

let database: TestDatabase;
const closed: string[] = [];
/**
 * The session that works on "busy": deleting that conversation has to close it.
 */
const live = [{ aiSessionId: 's1', conversationId: 'busy' }];
const engine = {
  listen: () => () => {},
  listAI: async () => live,
  closeAI: async (id: string) => void closed.push(id),
};

beforeAll(async () => {
  database = await startTestDatabase(undefined, { modules: { find: () => engine as never } });
  const handle = await openVelmoraDatabase();
  // Must be stored before the first call to the store, because that call takes the earlier
  // conversation over.
  await setJSONValue(handle, 'ai_global_conversation_v2', conversation('old', 'From before', 5));
  await setJSONValue(handle, 'ai_active_conversation_v1', 'old');
});
beforeEach(() => void vi.spyOn(Date, 'now').mockReturnValue(1000));
afterAll(() => database.remove());

/**
 * Without a host the record is global and has no target at all, which the store has to fill in.
 */
function conversation(id: string, content: string, updatedAt: number, host = ''): AIConversation {
  return {
    id,
    scopeType: host ? 'terminal' : 'global',
    ...(host && { scopeTargetId: host }),
    messages: [{ id: `${id}-1`, role: 'user', createdAt: 1, content }],
    createdAt: 1,
    updatedAt,
  };
}
const terminal = (scopeTargetId: string): AIConversationScope => ({ scopeType: 'terminal', scopeTargetId });
const titles = async (scope?: AIConversationScope) =>
  (await listAIConversations(scope)).map(({ title }) => title);

test('the conversation of an earlier version is taken over, and stays in front', async () => {
  await saveAIConversation(conversation('newer', 'Newer', 7));
  // "Newer" has the later time, 7 against 5, but the front was already taken when it was saved.
  expect(await getActiveAIConversation()).toMatchObject({
    conversation: { id: 'old', title: 'From before', messages: [{ id: 'old-1' }] },
    earlier: 0,
  });
  expect(await titles()).toEqual(['Newer', 'From before']);
});

test('a title stays once it is given, and a renamed conversation is the newest', async () => {
  const link = '[web](velmora://mention/host?source=local&id=1)';
  await saveAIConversation(conversation('long', `Check ${link} \n ${'x'.repeat(60)}`, 3));
  const [found] = (await listAIConversations()).filter(({ id }) => id === 'long');
  expect(found?.title).toBe(`Check @web ${'x'.repeat(36)}…`);
  // The 11 characters and all 60 that follow: the preview is not cut here.
  expect(found?.preview).toHaveLength(71);

  await renameAIConversation('long', '  Disk\nfull ');
  // A blank title must leave "Disk full" in place.
  await renameAIConversation('long', '  ');
  // Saves an older time and another title. Neither wins: the known title stays, and the later of
  // the two times, 1000, is kept.
  await saveAIConversation({ ...conversation('long', 'Check', 3), title: 'Check' });
  expect(await titles()).toEqual(['Disk full', 'Newer', 'From before']);
  expect(await getAIConversation('long')).toMatchObject({ title: 'Disk full', updatedAt: 1000 });
});

test('a list shows the last words without their marks', async () => {
  const content = '## Full\nOnly `/home` has **room**:\n\n| disk | free |\n|---|---|\n| /home | 3 GB |';
  const before = conversation('marks', 'Room?', 3);
  const answer = { id: 'a', role: 'assistant', createdAt: 2, content } as const;
  await saveAIConversation({ ...before, messages: [...before.messages, answer] });
  const found = (await listAIConversations()).find(({ id }) => id === 'marks');
  // Heading, code, bold and table marks are gone, and the cells are joined by single blanks.
  expect(found?.preview).toBe('Full Only /home has room: disk free /home 3 GB');
  await removeAIConversations('marks');
});

test('each scope has a conversation in front: the chosen one, the newest, or a new one', async () => {
  const [one, two] = [terminal('h1'), terminal('h2')];
  await saveAIConversation(conversation('a', 'A', 1, 'h1'));
  await saveAIConversation(conversation('b', 'B', 2, 'h1'));
  // The first one saved took the empty front; "b" is newer but does not replace it.
  expect(await getActiveAIConversationId(one)).toBe('a');
  expect(await titles(terminal(' h1 '))).toEqual(['B', 'A']);
  await setActiveAIConversationId(null, one);
  // Two conversations exist, yet an explicit null means a new one and not the newest.
  expect(await getActiveAIConversation(one)).toBeNull();
  // After that null, the next one saved moves to the front, although its time is older than that
  // of "b".
  await saveAIConversation(conversation('c', 'C', 1, 'h1'));
  expect(await getActiveAIConversationId(one)).toBe('c');
  await setActiveAIConversationId('a', two);
  // "a" belongs to the other host, so being chosen here does not make it readable in this scope.
  expect(await getActiveAIConversation(two)).toBeNull();
  await deleteAIConversation('c');
  // Deleting the one in front leaves a new beginning and does not bring "b" forward.
  expect(await getActiveAIConversation(one)).toBeNull();
});

test('of a long conversation the end is read first', async () => {
  const messages = Array.from(
    { length: 10 },
    (_, index) => ({ id: `${index}`, role: 'user', createdAt: 1 }) as const,
  );
  await saveAIConversation({ ...conversation('many', '', 1, 'h3'), messages });
  const end = await getActiveAIConversation(terminal('h3'), 3);
  const ids = (records: { id: string }[] = []) => records.map(({ id }) => id).join('');
  // The last 3 of 10 messages, with 7 before them.
  expect([ids(end?.conversation.messages), end?.earlier]).toEqual(['789', 7]);
  // The start counts and the end does not: places 2 to 6.
  expect(ids(await getAIMessages('many', 2, 7))).toBe('23456');
});

test('a damaged record hides no other one', async () => {
  await saveAIConversation(conversation('bad', 'Bad', 9));
  const handle = await openVelmoraDatabase();
  // The mention address in the title makes the list fetch the payload as well, so that listing
  // really meets the broken record.
  await handle.run(
    `UPDATE ai_conversations SET payload = '{', title = 'x velmora://mention/y' WHERE id = 'bad'`,
  );
  expect(await titles()).toContain('Newer');
  expect(await getAIConversation('bad')).toBeNull();
  await renameAIConversation('bad', 'Mended');
  // Renaming reaches the title column even though the payload cannot be read.
  expect(await titles()).toContain('Mended');
});

test('what an agent works on is not brought back after it was deleted', async () => {
  await saveAIConversation(conversation('busy', 'Busy', 9));
  await deleteAIConversation('bad');
  // No agent works on "bad", so no session is closed.
  expect(closed).toEqual([]);
  await deleteAIConversation('busy');
  expect(closed).toEqual(['s1']);
  await clearAllAIConversations();
  expect([await titles(), await getActiveAIConversationId()]).toEqual([[], null]);
});

test('what is added to a task in the console has a copy of its own, and one without additions is used again', async () => {
  const task = conversation('task', 'Clean up', 8, 'h');
  // Continues the task and returns whatever is then in front in the console.
  const copy = async () => {
    await continueInConsole(task);
    return (await getAIConversation((await getActiveAIConversationId()) ?? '')) as AIConversation;
  };
  const first = await copy();
  expect(first).toMatchObject({ scopeType: 'global', messages: task.messages });
  // The last message of the copy is still that of the task, so the same copy comes back.
  expect(await copy()).toEqual(first);
  const added = { id: 'added', role: 'user', createdAt: 2, content: 'And now?' } as const;
  await saveAIConversation({ ...first, messages: [...first.messages, added] });
  // The first copy now ends with "added", so the loop passes over "task@8" and stores "task@8+1".
  const second = await copy();
  expect(second.messages).toEqual(task.messages);
  expect(await copy()).toEqual(second);
  expect((await getAIConversation(first.id))?.messages).toHaveLength(2);

  // A question that was asked anew takes the place of the former one.
  await saveAIConversation({ ...second, messages: [added] });
  // The second copy again has a single message, as the task does, but with another id. Comparing
  // ids rather than lengths is what leads to a third copy here.
  expect((await copy()).messages).toEqual(task.messages);
});

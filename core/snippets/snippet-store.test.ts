import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Database } from '#contract/platform/database.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { subscribeLocalDataChanges } from '#core/local-data/local-change-events.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import {
  createSnippetGroup,
  deleteSnippetGroup,
  listSnippetGroups,
  updateSnippetGroup,
} from './snippet-group-store.host.ts';
import {
  deleteSnippet,
  getSnippet,
  listSnippets,
  moveSnippetToGroup,
  saveSnippet,
} from './snippet-store.host.ts';

let host: TestDatabase;
let database: Database;
let changes = 0;

beforeAll(async () => {
  host = await startTestDatabase();
  database = await openVelmoraDatabase();
  subscribeLocalDataChanges(() => changes++);
});

beforeEach(() => database.script('DELETE FROM snippets; DELETE FROM snippet_groups'));

afterAll(() => host.remove());

const names = async () => (await listSnippets()).map(({ name }) => name);

test('a save keeps what it is not given, and the place in the group', async () => {
  const { id: work } = await createSnippetGroup(' Work ');
  await saveSnippet({ id: 'a', name: ' a ', content: ' top ', groupId: work, manualExecute: true });
  await saveSnippet({ id: 'b', name: 'b', content: '', groupId: work });
  await database.run(`UPDATE snippets SET payload = json_set(payload, '$.future', 1)`);
  const saved = await saveSnippet({ id: 'a', name: 'a', content: 'df ' });
  expect(saved).toMatchObject({ content: 'df ', groupId: work, order: 0, manualExecute: true, future: 1 });
  expect(await getSnippet('a')).toEqual(saved);
  expect(await saveSnippet({ id: 'a', name: 'a', content: '', groupId: '' })).toMatchObject({ order: 0 });
  expect(await saveSnippet({ id: 'a', name: 'a', content: '', groupId: work })).toMatchObject({ order: 2 });
  expect(await names()).toEqual(['b', 'a']);
});

test('snippets come group by group, those without one last', async () => {
  const groups = [];
  for (const name of ['1', '2', '3', '4']) groups.push(await createSnippetGroup(name));
  for (const { id, name } of groups) await saveSnippet({ name, content: '', groupId: id });
  await saveSnippet({ name: 'loose', content: '' });
  await database.script(`
    UPDATE snippets SET createdAt = rowid;
    UPDATE snippet_groups SET createdAt = rowid;
    UPDATE snippets SET groupId = 'gone' WHERE name = '4'`);
  expect(await names()).toEqual(['1', '2', '3', '4', 'loose']);

  for (const { id } of groups.slice(0, 2)) await deleteSnippetGroup(id);
  await createSnippetGroup('5');
  expect((await listSnippetGroups()).map(({ name }) => name)).toEqual(['3', '5', '4']);
  expect(await names()).toEqual(['3', '4', 'loose', '1', '2']);
});

test('a snippet moves behind the others of a group, once', async () => {
  const { id: work } = await createSnippetGroup('Work');
  const { id } = await saveSnippet({ name: 'a', content: '' });
  await saveSnippet({ name: 'b', content: '', groupId: work });
  expect(await moveSnippetToGroup(id, work)).toBe(true);
  const before = changes;
  expect(await moveSnippetToGroup(id, work)).toBe(false);
  expect(changes).toBe(before);
  expect(await names()).toEqual(['b', 'a']);
  await deleteSnippet(id);
  expect(await names()).toEqual(['b']);
});

test.each<[string, (work: string) => Promise<unknown>]>([
  ['nameRequired', () => createSnippetGroup(' ')],
  ['duplicateName', () => createSnippetGroup(' WORK ')],
  ['nameRequired', () => updateSnippetGroup('gone', { name: ' ' })],
  ['groupNotFound', () => updateSnippetGroup('gone', { name: 'Work' })],
  ['duplicateName', (work) => updateSnippetGroup(work, { name: 'home' })],
  ['groupNotFound', () => saveSnippet({ name: '', content: '', groupId: 'gone' })],
  ['snippetNotFound', () => moveSnippetToGroup('gone', 'gone')],
  ['destinationInvalid', () => moveSnippetToGroup('a', 'gone')],
  ['groupNotFound', () => deleteSnippetGroup('gone')],
])('refused with "%s", and nothing changed', async (code, change) => {
  const { id: work } = await createSnippetGroup('Work');
  await createSnippetGroup('Home');
  await updateSnippetGroup(work, { name: 'work' });
  await saveSnippet({ id: 'a', name: 'a', content: '' });
  const before = [await listSnippets(), await listSnippetGroups(), changes];
  await expect(change(work)).rejects.toMatchObject({ code });
  expect([await listSnippets(), await listSnippetGroups(), changes]).toEqual(before);
});

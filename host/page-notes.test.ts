import { afterEach, expect, test, vi } from 'vitest';
import { awayLimit, leftLimit } from '#contract/link.ts';
import type { DatabaseLayer } from '#contract/platform/database.ts';
import { failure } from './database/failure.ts';
import { startTestDatabase, type TestDatabase } from './database/test-database.ts';
import { createPageNotes } from './page-notes.ts';

let database: TestDatabase;
afterEach(async () => {
  vi.useRealTimers();
  await database.remove();
});

/** A library in which nothing can be written before this has resolved. */
async function startNotes(beforeWriting: (name: string) => Promise<void>) {
  database = await startTestDatabase();
  const { layer } = database;
  const slow: DatabaseLayer = {
    async open(name) {
      const database = await layer.open(name);
      const write = async (...secret: [string, string]) => {
        await beforeWriting(secret[0]);
        await database.secrets.write(...secret);
      };
      return { ...database, secrets: { ...database.secrets, write } };
    },
  };
  /** As the next host finds them. */
  const kept = async (kind = 'form') => {
    const notes = await createPageNotes(layer).read(kind);
    return notes.map(([id]) => id).sort();
  };
  return { notes: createPageNotes(slow), kept };
}

test('what is dropped while a slow keyring still seals it stays gone, and the end waits for the rest', async () => {
  const keyring = Promise.withResolvers<void>();
  const { notes, kept } = await startNotes(() => keyring.promise);
  await notes.write('form', 'saved', { text: 'a' });
  await notes.write('form', 'open', { text: 'b' });
  void notes.end();
  const dropped = notes.write('form', 'saved', null);
  const ended = notes.end();
  keyring.resolve();
  await Promise.all([dropped, ended]);
  expect(await kept()).toEqual(['open']);
});

test.each([
  ['a full disk', new Error('database or disk is full'), ['stuck']],
  ['a locked keyring', failure('secret_unreadable', 'locked'), []],
])('what %s has refused is tried again, and holds up no other', async (_, error, laterByItself) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let refusal: Error | null = error;
  const never = new Promise<void>(() => {});
  const { notes, kept } = await startNotes(async (name) => {
    if (name.endsWith('hanging')) await never;
    if (name.endsWith('stuck') && refusal) throw refusal;
  });
  const pass = async (time: number) => {
    await vi.advanceTimersByTimeAsync(time);
    await new Promise(setImmediate);
  };
  await notes.write('form', 'hanging', { text: 'a' });
  await notes.write('form', 'stuck', { text: 'b' });
  await pass(600);
  await notes.write('form', 'other', { text: 'c' });
  await pass(600);
  expect(await kept()).toEqual(['other']);
  refusal = null;
  await pass(20_000);
  expect(await kept()).toEqual(['other', ...laterByItself]);
  await notes.write('form', 'next', { text: 'd' });
  await pass(600);
  expect(await kept()).toEqual(['next', 'other', 'stuck']);

  refusal = error;
  await notes.write('form', 'last is stuck', { text: 'e' });
  await pass(600);
  refusal = null;
  const ended = vi.fn();
  void notes.end().then(ended);
  await pass(900);
  expect(ended).not.toHaveBeenCalled();
  await pass(200);
  expect(ended).toHaveBeenCalled();
  expect(await kept()).toEqual(['last is stuck', 'next', 'other', 'stuck']);
});

test('what waits for its user goes after two months, and his answers to a question with it', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { notes, kept } = await startNotes(async () => {});
  const pass = (time: number) => vi.setSystemTime(Date.now() + time);
  const all = () => Promise.all(['files', 'texts', 'assistant-answers'].map(kept));
  await notes.write('files', 'left', { path: 'a' });
  await notes.write('files', 'used', { path: 'b' });
  await notes.write('assistant-answers', 'question', { text: 'pw' });
  pass(leftLimit / 2);
  await notes.write('texts', 'used', { text: 'b' });
  await notes.end();
  await notes.forgetOld();
  expect(await all()).toEqual([['left', 'used'], ['used'], []]);
  // The next host knows how old they are.
  const next = createPageNotes(database.layer);
  expect(await next.read('texts')).toEqual([['used', { text: 'b' }]]);
  pass(leftLimit / 2 + awayLimit);
  await next.forgetOld();
  expect(await all()).toEqual([['used'], ['used'], []]);
  pass(leftLimit / 2);
  await next.forgetOld();
  expect(await all()).toEqual([[], [], []]);
});

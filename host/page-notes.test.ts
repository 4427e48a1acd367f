import { expect, test } from 'vitest';
import type { DatabaseLayer } from '#contract/platform/database.ts';
import { startTestDatabase } from './database/test-database.ts';
import { createPageNotes } from './page-notes.ts';

test('what is dropped while a slow keyring still seals it stays gone, and the end waits for the rest', async () => {
  const { layer, remove } = await startTestDatabase();
  const keyring = Promise.withResolvers<void>();
  const slow: DatabaseLayer = {
    async open(name) {
      const database = await layer.open(name);
      const write = async (...secret: [string, string]) => {
        await keyring.promise;
        await database.secrets.write(...secret);
      };
      return { ...database, secrets: { ...database.secrets, write } };
    },
  };
  const notes = createPageNotes(slow);
  await notes.write('form', 'saved', { text: 'a' });
  await notes.write('form', 'open', { text: 'b' });
  void notes.store();
  const dropped = notes.write('form', 'saved', null);
  const ended = notes.store();
  keyring.resolve();
  await Promise.all([dropped, ended]);
  expect(await createPageNotes(layer).read('form')).toEqual([['open', { text: 'b' }]]);
  await remove();
});

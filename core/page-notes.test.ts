import { expect, test } from 'vitest';
import type { Platform } from '#contract/platform.ts';
import { installPlatform } from '#platform/platform.ts';
import { NotesOfKind } from './page-notes.ts';

test('what is still on its way to the host is read as it was written last', async () => {
  const arrival = Promise.withResolvers<void>();
  const pageNotes = { write: () => arrival.promise, read: async () => [['other', { text: 'kept' }]] };
  installPlatform({ pageNotes } as unknown as Platform);
  const drafts = new NotesOfKind<{ text: string }>('draft');
  for (const text of ['a', 'a long', 'a long text']) drafts.write('chat', { text });
  expect(await drafts.readAll()).toEqual([
    ['other', { text: 'kept' }],
    ['chat', { text: 'a long text' }],
  ]);
  drafts.forget('chat');
  expect(await drafts.read('chat')).toBeNull();
  arrival.resolve();
});

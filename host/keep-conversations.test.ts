import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { keepConversations } from './keep-conversations.ts';

test('a conversation is stored at once, but not each time when much is done in it', async () => {
  let act = () => {};
  let stored = 0;
  const engine = {
    findConversation: () => null,
    listen(_: string, hear: (event: object) => void) {
      act = () =>
        hear({ aiSessionId: 'a', event: { type: 'tool_execution', execution: { state: 'running' } } });
    },
  };
  const transaction = async () => {
    stored++;
    await sleep(100);
  };
  const kept = keepConversations(engine as never, { open: async () => ({ transaction }) } as never);
  act();
  await sleep(10);
  act();
  await sleep(200);
  expect(stored).toBe(2);
  for (let count = 0; count < 100; count++) {
    act();
    await sleep(15);
  }
  const before = stored;
  expect(before).toBeLessThan(9);
  act();
  await kept.saveAll();
  expect(stored).toBeGreaterThan(before);
});

import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { keepConversations } from './keep-conversations.ts';

test('a conversation in which much is done at once is not stored each time', async () => {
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
    await sleep(30);
  };
  const kept = keepConversations(engine as never, { open: async () => ({ transaction }) } as never);
  for (let count = 0; count < 50; count++) {
    act();
    await sleep(2);
  }
  const before = stored;
  act();
  await kept.saveAll();
  expect(before).toBeLessThan(10);
  expect(stored).toBeGreaterThan(before);
});

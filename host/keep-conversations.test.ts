import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { keepConversations } from './keep-conversations.ts';

const running = { type: 'tool_execution', execution: { state: 'running' } };

test('a conversation in which much is done at once is not stored each time, but at once when it is over', async () => {
  let act = (_event: object = running) => {};
  let stored = 0;
  const engine = {
    findConversation: () => null,
    listen(_: string, hear: (event: object) => void) {
      act = (event = running) => hear({ aiSessionId: 'a', event });
    },
  };
  const transaction = async () => {
    stored++;
    await sleep(100);
  };
  const kept = keepConversations(engine as never, { open: async () => ({ transaction }) } as never);
  for (let count = 0; count < 50; count++) {
    act();
    await sleep(2);
  }
  const before = stored;
  expect(before).toBeLessThan(10);
  act({ type: 'idle' });
  const asked = performance.now();
  await expect.poll(() => stored, { interval: 5 }).toBeGreaterThan(before);
  expect(performance.now() - asked).toBeLessThan(400);
  await kept.saveAll();
});

import { expect, onTestFinished, test, vi } from 'vitest';
import { unstoredConversations } from '#ai/conversations/unstored-conversations.ts';
import { keepConversations } from './keep-conversations.ts';

const sleep = (time: number) => new Promise((resolve) => setTimeout(resolve, time));
// The tests' clock leaves the original alone.
vi.mock('node:timers/promises', () => ({ setTimeout: (time: number) => sleep(time) }));

test('a conversation is stored at once, but not each time when much is done in it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const pass = (time: number) => vi.advanceTimersByTimeAsync(time);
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
  await pass(10);
  act();
  await pass(200);
  expect(stored).toBe(2);
  for (let count = 0; count < 100; count++) {
    act();
    await pass(15);
  }
  const before = stored;
  expect(before).toBeLessThan(9);
  act();
  const saving = kept.saveAll();
  await pass(5000);
  await saving;
  expect(stored).toBeGreaterThan(before);
});

test('a chat tells that it can not be stored until it is', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  vi.spyOn(console, 'error').mockReturnValue();
  onTestFinished(() => void vi.useRealTimers());
  let ask = () => {};
  let isFull = true;
  const engine = {
    findConversation: () => ({ id: 'chat', messages: [] }),
    listen(_: string, hear: (event: object) => void) {
      ask = () => hear({ aiSessionId: 'a', event: { type: 'user_message' } });
    },
  };
  const transaction = async () => {
    if (isFull) throw new Error('database or disk is full');
  };
  keepConversations(engine as never, { open: async () => ({ transaction }) } as never);
  ask();
  await vi.advanceTimersByTimeAsync(15_000);
  expect(unstoredConversations.get()).toEqual({ chat: expect.stringContaining('disk is full') });
  isFull = false;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(unstoredConversations.get()).toEqual({});
});

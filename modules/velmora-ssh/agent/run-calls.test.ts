/*
 * Checks that runCalls lets timers fire between calls that block the thread.
 */
import { expect, test } from 'vitest';
import { runCalls } from './run-calls.ts';
import { type Tool, ToolFailure } from './tools/tool.ts';

test('all sessions have their turns between the calls of an answer', async () => {
  // Blocks for 5 ms without awaiting, so 20 calls take about 100 ms; with no pause between them
  // the interval could hardly count.
  const slow: Partial<Tool> = {
    prepare() {
      const end = performance.now() + 5;
      while (performance.now() < end);
      throw new ToolFailure('No.');
    },
  };
  const calls = Array.from({ length: 20 }, (_, count) => ({ id: `${count}`, name: 'slow', input: '{}' }));
  let turns = 0;
  const others = setInterval(() => turns++, 1);
  const context = { tools: new Map([['slow', slow]]), signal: new AbortController().signal, report() {} };
  await runCalls(calls, context as never);
  clearInterval(others);
  expect(turns).toBeGreaterThan(10);
});

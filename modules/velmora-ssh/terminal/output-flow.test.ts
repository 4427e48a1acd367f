import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { outputCredit } from '#contract/ssh/session.ts';
import { createOutputFlow } from './output-flow.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function setUp() {
  const shown: string[] = [];
  const taken = vi.fn();
  const flow = createOutputFlow((text) => shown.push(text), taken);
  const push = (text: string) => {
    flow.push(text, text.length);
    return vi.advanceTimersByTimeAsync(0);
  };
  return { flow, push, shown, taken };
}
const full = 'a'.repeat(outputCredit);

test('output beyond the credit waits until half of it is drawn, and only then may the sender go on', async () => {
  const { flow, push, shown, taken } = setUp();
  await push(full);
  expect(taken).toHaveBeenLastCalledWith(outputCredit);
  await push('next');
  flow.acknowledge(outputCredit / 2 - 1);
  expect(shown.join('')).toBe(full);
  expect(taken).toHaveBeenCalledTimes(1);
  flow.acknowledge(1);
  expect(shown.join('')).toBe(`${full}next`);
  expect(taken).toHaveBeenLastCalledWith(4);
});

test('a screen that stays dark gets all that it missed, as long as that fits', async () => {
  const { flow, push, shown, taken } = setUp();
  await push(`${full}1`);
  await vi.advanceTimersByTimeAsync(9000);
  flow.acknowledge(1); // somebody still draws: the ten seconds begin again
  await vi.advanceTimersByTimeAsync(9000);
  await push('2');
  expect(taken).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(2000);
  expect(taken).toHaveBeenCalledWith(outputCredit + 2);
  await push('3');
  flow.acknowledge(outputCredit);
  expect(shown.join('')).toBe(`${full}123`);
});

test('else it begins afresh with the newest lines, in the modes of the running program', async () => {
  const { flow, push, shown } = setUp();
  await push('\x1b[?1049h\x1b[?2004;1h\x1b=');
  await push(full);
  await vi.advanceTimersByTimeAsync(10_000);
  await push('\x1b[?20');
  await push('04l');
  for (let line = 0; line < 30_000; line++) await push(`line ${line} ${'😀'.repeat(20)}\r\n`);
  const before = shown.length;
  for (let i = 0; i < 100; i++) flow.acknowledge(65_536);

  const text = shown.slice(before).join('').replaceAll('\x1b', '^');
  expect(text.slice(0, 50)).toMatch(/^\^c\^\[\?1049h\^\[\?2004l\^\[\?1h\^=line \d+ 😀/u);
  expect(text.slice(-70)).toMatch(/line 29999 😀+\r\n$/u);
  expect(text.length).toBeGreaterThan(1_048_000);
  expect(text.length).toBeLessThan(1_048_700);
  // No piece ends within a character.
  expect(shown.filter((piece) => !piece.isWellFormed())).toHaveLength(0);
});

/*
 * Checks when output is passed on, held back or replaced by a screen, on fake timers. The screen
 * here keeps all text and takes 50 ms to read; `shown` collects pieces and, in brackets, screens
 * in the order they were emitted.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { outputCredit } from '#contract/ssh/session.ts';
import type { DrawnScreen } from '#modules/velmora-ssh/screens/draw-screen.ts';
import { createOutputFlow } from './output-flow.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function setUp() {
  const shown: string[] = [];
  let kept = '';
  const taken = vi.fn();
  const screen = {
    add: (text: string) => {
      kept += text;
    },
    resize() {},
    modes: () => '',
    // As from the thread: a while later.
    read: () =>
      new Promise<DrawnScreen>((resolve) =>
        setTimeout(() => resolve({ cols: 80, rows: 24, text: kept.slice(-40), above: 0 }), 50),
      ),
  };
  const flow = createOutputFlow({
    screen,
    taken,
    emit: (text) => shown.push(text),
    emitScreen: ({ text }) => shown.push(`[${text}]`),
  });
  // The flow passes output on in a microtask, which advancing by 0 ms lets run.
  const push = (text: string) => {
    flow.push(text, text.length);
    return vi.advanceTimersByTimeAsync(0);
  };
  return { flow, push, shown, taken, kept: () => kept };
}
const full = 'a'.repeat(outputCredit);

test('output beyond the credit waits until half of it is drawn, and only then may the sender go on', async () => {
  const { flow, push, shown, taken } = setUp();
  await push(full);
  expect(taken).toHaveBeenLastCalledWith(outputCredit);
  await push('next');
  // One character short of half the credit keeps it waiting; the next one reaches half and
  // releases the 4 characters of "next".
  flow.acknowledge(outputCredit / 2 - 1);
  expect(shown.join('')).toBe(full);
  expect(taken).toHaveBeenCalledTimes(1);
  flow.acknowledge(1);
  expect(shown.join('')).toBe(`${full}next`);
  expect(taken).toHaveBeenLastCalledWith(4);
});

test('while nobody draws, the output goes on without waiting, and the next who does gets the screen', async () => {
  const { flow, push, shown, taken, kept } = setUp();
  await push(`${full}1`);
  await vi.advanceTimersByTimeAsync(9000);
  flow.acknowledge(1); // somebody still draws: the ten seconds begin again
  await vi.advanceTimersByTimeAsync(9000);
  await push('2');
  expect(taken).not.toHaveBeenCalled();
  // The patience restarted at 9 s and ends at 19 s; this reaches 20 s. Output pushed at 18 s
  // doesn't extend it.
  await vi.advanceTimersByTimeAsync(2000);
  expect(taken).toHaveBeenCalledWith(outputCredit + 2);
  await push('3');
  expect(taken).toHaveBeenLastCalledWith(1);

  const before = shown.length;
  flow.acknowledge(outputCredit);
  await push('4'); // belongs behind the screen
  expect(shown).toHaveLength(before);
  await vi.advanceTimersByTimeAsync(50);
  // The screen is the last 40 characters kept, 37 + 3; the "4" was held back until it was drawn.
  expect(shown.slice(before)).toEqual([`[${'a'.repeat(37)}123]`, '4']);
  expect(kept()).toBe(`${full}1234`);
});

test('of two who want to see the screen only the last is served, and the end comes after it', async () => {
  const { flow, push, shown } = setUp();
  await push('before');
  const first = flow.show();
  await push('|');
  // Leaving moves the held "|" to the screen and makes the first drawing void, so only the second
  // is emitted.
  flow.leave();
  const second = flow.show();
  await push('after');
  const end = flow.finish();
  await vi.advanceTimersByTimeAsync(50);
  await Promise.all([first, second, end]);
  expect(shown).toEqual(['before', '[before|]', 'after']);
});

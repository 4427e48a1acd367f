/*
 * Checks the timing of Polling with fake timers and a server whose answers the test gives by hand.
 * Each read is kept in asked until the test answers or fails it, and what reaches the callbacks
 * lands in shown, in order. So a test can hold one look open, let a minute pass and see whether
 * another was begun.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Polling } from './polling.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/** A server that answers when it is told to. */
function slowServer() {
  // One entry for each read, so the index is the number of the look, counted from 0.
  const asked: { isPoll: boolean; answer: (value: number) => void; fail: (error: Error) => void }[] = [];
  const shown: unknown[] = [];
  const polling = new Polling<number>({
    read: (isPoll) =>
      new Promise((answer, fail) => {
        asked.push({ isPoll, answer, fail });
      }),
    // An answer of 100 ends the looks; any other, and null before the first answer, brings the
    // next one after 5000 ms.
    pause: (answer) => (answer === 100 ? null : 5000),
    onAnswer: (answer) => shown.push(answer),
    onFailure: (reason) => shown.push(reason),
  });
  return { asked, shown, polling };
}

/**
 * Runs the promise callbacks that are due without moving the clock, so the 5000 ms timer doesn't
 * fire.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

test('a slow server is asked once at a time, and again after a pause', async () => {
  const { asked, shown, polling } = slowServer();
  void polling.refresh();
  // The timer is set only when a look has ended, so an open one has no successor even after a
  // minute.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked.map(({ isPoll }) => isPoll)).toEqual([false]);
  // A failure ends a look as well: the pause is then reckoned from the last good answer, here
  // null, and gives 5000.
  asked[0]?.fail(new Error('out of order'));
  await vi.advanceTimersByTimeAsync(5000);
  expect(asked.map(({ isPoll }) => isPoll)).toEqual([false, true]);
  // Looks 1 to 5 are polls and bring the count to 5. As 5 < 5 is false, look 6 reads all and sets
  // the count to 0, and look 7 is a poll again.
  for (let look = 1; look < 7; look++) {
    asked[look]?.answer(look);
    await vi.advanceTimersByTimeAsync(5000);
  }
  // What seldom changes is looked at, too.
  expect(asked.map(({ isPoll }) => isPoll)).toEqual([false, true, true, true, true, true, false, true]);
  asked[7]?.answer(100);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked).toHaveLength(8);
  expect(shown).toEqual(['out of order', 1, 2, 3, 4, 5, 6, 100]);
});

test('a refresh ends with what the server says after it, however many ask for one', async () => {
  const { asked, polling } = slowServer();
  void polling.refresh();
  await settle();
  const refreshed = vi.fn();
  // Both calls get the same waiting promise, which begins its look only after look 0 has ended.
  // Hence two reads in all, not three.
  void Promise.all([polling.refresh(), polling.refresh()]).then(refreshed);
  asked[0]?.answer(1);
  await settle();
  expect(refreshed).not.toHaveBeenCalled();
  expect(asked).toHaveLength(2);
  asked[1]?.answer(2);
  await settle();
  expect(refreshed).toHaveBeenCalled();
});

test('nothing comes after the end', async () => {
  const { asked, shown, polling } = slowServer();
  void polling.refresh();
  await settle();
  // This refresh still waits behind look 0 when the end comes. It must resolve without a read of
  // its own, or its caller would hang.
  const refreshed = polling.refresh();
  polling.stop();
  asked[0]?.answer(1);
  await refreshed;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked).toHaveLength(1);
  expect(shown).toEqual([]);
});

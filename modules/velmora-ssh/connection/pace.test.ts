import { afterEach, expect, test, vi } from 'vitest';
import { createPace, makeRoomForTyping } from './pace.ts';

afterEach(() => {
  vi.useRealTimers();
});

test.each([
  { line: 'a weak signal', rate: 0.5, roundTrip: 100, longestQueue: 500 },
  { line: 'a phone', rate: 5, roundTrip: 60, longestQueue: 200 },
  { line: 'a fast line to another continent', rate: 100, roundTrip: 150, longestQueue: 200 },
  { line: 'the next room', rate: 100, roundTrip: 1, longestQueue: 50 },
])('fills the line of $line without a long queue', async ({ rate, roundTrip, longestQueue }) => {
  vi.useFakeTimers();
  const pace = createPace(16 * 1024 * 1024);
  const seconds = 25;
  const queues: number[] = [];
  let isOpen = true;
  let lineIsFreeAt = performance.now();
  let moved = 0;
  const send = async () => {
    while (isOpen) {
      const size = pace.blockSize();
      const leave = await pace.enter(size);
      const now = performance.now();
      queues.push(Math.max(0, lineIsFreeAt - now));
      lineIsFreeAt = Math.max(now, lineIsFreeAt) + size / (rate * 1000);
      setTimeout(
        () => {
          moved += size;
          leave();
        },
        lineIsFreeAt + roundTrip - now,
      );
    }
  };
  send();
  await vi.advanceTimersByTimeAsync(seconds * 1000);
  isOpen = false;

  expect(moved).toBeGreaterThan(0.8 * rate * 1_000_000 * seconds);
  queues.sort((first, second) => first - second);
  expect(queues[Math.floor(queues.length * 0.95)]).toBeLessThan(longestQueue);
});

test('leaves room while somebody types', async () => {
  vi.useFakeTimers();
  const pace = createPace(16 * 1024 * 1024);
  for (let block = 0; block < 200; block++) (await pace.enter(pace.blockSize()))();
  const usual = pace.blockSize();
  makeRoomForTyping();
  expect(pace.blockSize()).toBeLessThan(usual / 8);
  vi.advanceTimersByTime(2000);
  expect(pace.blockSize()).toBe(usual);
});

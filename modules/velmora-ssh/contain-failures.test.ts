/*
 * Checks that an error thrown later, in a timer or a microtask, reaches the `fail` of the work
 * that scheduled it. The process's own listeners for uncaught errors make way for `endWorkBehind`
 * meanwhile and return after the test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { containFailures, endWorkBehind } from './contain-failures.ts';

/**
 * Kept because the test runner may listen here itself, and would count the deliberate errors as
 * failures.
 */
const others = process.listeners('uncaughtException');
afterEach(() => {
  process.removeAllListeners('uncaughtException');
  for (const listener of others) process.on('uncaughtException', listener);
});

test('what nobody catches ends the work that it belongs to, and no other', async () => {
  process.removeAllListeners('uncaughtException').on('uncaughtException', endWorkBehind);
  const ended: string[] = [];
  const throwIn = (schedule: (work: () => void) => void) => (name: string) =>
    containFailures(
      (error) => ended.push(`${name}: ${error.message}`),
      () =>
        schedule(() => {
          throw new Error('oops');
        }),
    );
  throwIn((work) => setTimeout(work, 1))('timer');
  throwIn(queueMicrotask)('microtask');
  // Still has a timer pending when the others fail; its name in the list would break the
  // comparison.
  containFailures(
    () => ended.push('bystander'),
    () => setTimeout(() => {}, 5),
  );
  await vi.waitFor(() => expect(ended.sort()).toEqual(['microtask: oops', 'timer: oops']));
});

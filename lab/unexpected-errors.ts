import { format } from 'node:util';
import { afterAll, afterEach, expect } from 'vitest';

/** xterm.js says so on a busy machine. */
const isSlow = /^task queue exceeded allotted deadline/;

const told: string[] = [];

/** A failure that a test causes is expected there: with a `vi.spyOn(console, 'error')` of its own. */
for (const level of ['error', 'warn'] as const)
  console[level] = (...parts: unknown[]) => {
    const text = format(...parts);
    if (!isSlow.test(text)) told.push(text);
  };

const expectNone = () => expect(told.splice(0), 'told without being expected').toEqual([]);
afterEach(expectNone);
afterAll(expectNone);

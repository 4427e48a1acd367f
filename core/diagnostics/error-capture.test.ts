import { beforeEach, expect, test } from 'vitest';
import type { Platform } from '#contract/platform.ts';
import { reportError } from '#core/errors/report-error.ts';
import { installPlatform } from '#platform/platform.ts';
import { recordUncaughtError, startErrorCapture } from './error-capture.ts';

const entries: [string, string][] = [];

beforeEach(() => {
  entries.length = 0;
  const engine = {
    async recordJSDiagnostic(kind: string, text: string) {
      entries.push([kind, text]);
      throw new Error('The disk is full.');
    },
  };
  installPlatform({ modules: { find: () => engine } } as unknown as Platform);
  startErrorCapture();
});

const plain = (message: string, more: object = {}) => ({ message, ...more });

test('a reported error is written once, with what has caused it', () => {
  const looped: { message: string; cause?: unknown } = plain('outer');
  looped.cause = plain('inner', { code: 'E', cause: looped, errors: ['first', plain('second')] });
  reportError(looped);
  reportError(looped);
  expect(entries).toEqual([
    ['handled-error', ['outer', 'E\ninner', 'first', 'second'].join('\nCaused by: ')],
  ]);
  for (let number = 0; number < 100; number++) reportError(`error ${number}`);
  reportError(looped);
  expect(entries).toHaveLength(102);
  reportError('x'.repeat(20_000));
  expect(entries.at(-1)?.[1]).toHaveLength(16_000);
});

test.each([
  [new TypeError('odd'), /^TypeError: odd\n.*error-capture/s],
  [null, /^null$/],
  [{}, /^Unknown error$/],
])('what nobody has caught is written as it is: %s', (error, text) => {
  recordUncaughtError(error);
  expect(entries).toEqual([['js-error', expect.stringMatching(text)]]);
});

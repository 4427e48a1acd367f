import { Console } from 'node:console';
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { printPlainly } from './print-plainly.ts';

test("a server's words can't steer the terminal that an error is printed to", () => {
  const stream = new PassThrough();
  printPlainly(stream as never);
  const { error } = new Console({ stdout: stream, colorMode: true });
  error('Refused:', '\x1b]52;c;cm0gLXJm\x07\x9b2J\x1b[2J\r', 5);
  expect(String(stream.read())).toBe('Refused: ]52;c;cm0gLXJm2J[2J \x1b[33m5\x1b[39m\n');
});

import { expect, test } from 'vitest';
import { encodeTerminalKey } from './key-encoding.ts';

test.each([
  ['\x1b[A', '', '\x1b[A'],
  ['\t', 's', '\x1b[Z'],
  ['\t', 'sa', '\x1b\t'],
  ['\x1b[A', 'a', '\x1b[1;3A'],
  ['\x1bOA', 'c', '\x1b[1;5A'],
  ['\x1bOP', 'c', '\x1b[1;5P'],
  ['\x1b[15~', 's', '\x1b[15;2~'],
  ['\x1b[5~', 'sa', '\x1b[5;4~'],
  ['a', 'c', '\x01'],
  ['a', 'ca', '\x1b\x01'],
  ['a', 's', 'A'],
  ['-', 's', '_'],
  ['\\', 's', '|'],
  ['~', 's', '~'],
  ['/', 'sc', '\x7f'],
  ['/', 'c', '\x1f'],
  ['[', 'c', '\x1b'],
  [' ', 'c', '\0'],
  ['$', 'c', '$'],
  ['\x1b', 'a', '\x1b\x1b'],
])('%j with %j held sends %j', (key, held, sent) => {
  const modifiers = { control: held.includes('c'), alt: held.includes('a'), shift: held.includes('s') };
  expect(encodeTerminalKey(key, modifiers)).toBe(sent);
});

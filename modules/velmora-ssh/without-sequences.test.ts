import { expect, test } from 'vitest';
import { worked } from '#lab/fuzz/longest-turn.ts';
import { withoutSequences } from './without-sequences.ts';

test.each([
  ['\x1b[1;31mred\x1b[m and \x9b4mmore', 'red and more'],
  ['\x1b]0;title\x07a \x1b]8;;http://a/\x1b\\link\x1b]8;;\x1b\\', 'a link'],
  ['\x1b(B\x1b=\x1bPq#1\x1b\\plain\x1b', 'plain'],
  ['\x1b\x1b[m[31mx', '[31mx'],
])('%j reads %j', (text, plain) => expect(withoutSequences(text)).toBe(plain));

test('commands without an end take no time', () => {
  const start = worked();
  for (const begun of ['\x1b]', '\x1b[', '\x1b]8;', '\x1b#;', '\x9b0'])
    withoutSequences(begun.repeat(100_000));
  expect(worked() - start).toBeLessThan(1000);
});

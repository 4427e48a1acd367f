import { expect, test } from 'vitest';
import { createTextDecoder, encodeText } from './text-encoding.ts';

test.each(['utf-8', 'gbk'] as const)('no letter reaches a server as another one (%s)', (encoding) => {
  for (const letter of ['中', 'ä', 'ł', '€', '•', '✓', '\u200b', '\u00a0', '한', '😀'])
    expect(createTextDecoder(encoding)(encodeText(letter, encoding))).toBe(letter);
  // Half a letter is none.
  expect(encodeText('rm a\ud83d', encoding).toString('latin1')).not.toContain('?');
});

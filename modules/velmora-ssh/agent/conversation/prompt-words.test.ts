import { expect, test } from 'vitest';
import { promptWords } from './prompt-words.ts';

test('a terminal with an endless line does not fill what the model can read', () => {
  const words = promptWords('Why?', `sessionId: 1\n${'a'.repeat(4_000_000)}\n$ `, new Map());
  expect(words.length).toBeLessThan(101_000);
  expect(words).toMatch(/^Why\?.*sessionId: 1\n.*a\n\$ $/s);
});

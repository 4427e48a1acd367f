import { expect, test } from 'vitest';
import type { AIGlobalHost } from '#contract/ssh/agent.ts';
import { promptWords } from './prompt-words.ts';

test('a terminal with an endless line does not fill what the model can read', () => {
  const words = promptWords('Why?', `sessionId: 1\n${'a'.repeat(4_000_000)}\n$ `, new Map());
  expect(words.length).toBeLessThan(101_000);
  expect(words).toMatch(/^Why\?.*sessionId: 1\n.*a\n\$ $/s);
});

test('the notes of a host keep their secrets, line by line', () => {
  const host = {
    id: '1',
    name: 'web',
    address: 'a',
    port: 22,
    source: 'local',
    remark: 'Rack 2\npwd: horses99',
  };
  const text = 'Look at [web](velmora://mention/host?source=local&id=1)';
  const words = promptWords(text, undefined, new Map([['1', host as AIGlobalHost]]));
  expect(words).toContain('Rack 2');
  expect(words).not.toContain('horses');
});

import { expect, test } from 'vitest';
import { parseForeignJSON } from './foreign-json.ts';

test('what a stranger has written may hold long texts, and only so many values', () => {
  const long = { text: `${'[{,:'.repeat(500)}\\"${'\\'.repeat(7)}`, 'a,"b': [1, { c: null }] };
  expect(parseForeignJSON(JSON.stringify(long), 10)).toEqual(long);
  for (const text of [
    `[${'{},'.repeat(50)}0]`,
    `${'['.repeat(50)}${']'.repeat(50)}`,
    `["\\\\",${'0,'.repeat(50)}0]`,
    JSON.stringify(Object.fromEntries(Array.from({ length: 50 }, (_, index) => [index, '']))),
  ])
    expect(() => parseForeignJSON(text, 20)).toThrow('more than fits');
});

import { expect, test } from 'vitest';
import { writeInTurns } from '#modules/velmora-ssh/in-turns.ts';
import { parseInTurns, readLines } from '#platform/link/parse-in-turns.ts';

const items = Array.from({ length: 250 }, (_, number) => ({ number, text: 'é\n,\n]', numbers: [number, 0] }));

test.each([
  ['lists among other fields', { path: 'a\nb', items, none: [], numbers: [3, 2, 1], inner: { items } }],
  ['a list', items],
  ['no list', { text: '\n', number: 1 }],
])('%s arrive as they were', async (_, value) => {
  const bytes = new TextEncoder().encode((await writeInTurns(value)).join('\n'));
  const pieces = Array.from({ length: Math.ceil(bytes.length / 7) }, (_, n) => bytes.slice(n * 7, n * 7 + 7));
  expect(await parseInTurns(await readLines(pieces))).toEqual(value);
});

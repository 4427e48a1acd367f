/*
 * Holds LinearPattern against the native engine: the same matches on random patterns and short
 * texts, and bounded processor time on patterns that make backtracking explode. Both tests gather
 * what fails in a list and compare it with an empty one, so a failure shows the patterns at fault.
 */
import { expect, test } from 'vitest';
import { createRandom } from '#lab/fuzz/random.ts';
import { LinearPattern } from './linear-pattern.ts';
import { patternFlags } from './parse-pattern.ts';

/** With whether they take nothing for an answer. */
const quantifiers = [
  ...['*', '?', '*?', '??', '{0,2}?'].map((sign) => [sign, true] as const),
  ...['+', '+?', '{2}', '{1,3}', '{2,}'].map((sign) => [sign, false] as const),
];

/** What the page's own engine finds. */
const nativeMatches = (source: string, text: string): number[] =>
  [...text.matchAll(new RegExp(source, patternFlags))].flatMap(({ index, 0: found }) =>
    found ? [index, index + found.length] : [],
  );

test('finds what the native engine finds, in patterns made at random', () => {
  const { number, chance, pick } = createRandom(7);
  const reading = ['a', 'b', 'K', '.', '\\w', '\\W', '[^a]', '[a-c\\s]', '\\u{1F600}', 'ſ'];
  const conditions = ['\\b', '\\B', '^', '$'];
  interface Pattern {
    source: string;
    maybeEmpty: boolean;
  }
  // Whether a source may match nothing is passed up with it, since LinearPattern may prefer
  // another match where a repeated part can be empty.
  const create = (depth: number): Pattern => {
    if (depth === 0 || chance(0.2)) {
      const maybeEmpty = chance(0.3);
      return { source: pick(maybeEmpty ? conditions : reading), maybeEmpty };
    }
    const first = create(depth - 1);
    const second = create(depth - 1);
    const kind = number(5);
    if (kind < 2) {
      return { source: first.source + second.source, maybeEmpty: first.maybeEmpty && second.maybeEmpty };
    }
    if (kind < 3) {
      const maybeEmpty = first.maybeEmpty || second.maybeEmpty;
      return { source: `(?:${first.source}|${second.source})`, maybeEmpty };
    }
    if (kind < 4) {
      const [sign, maybeEmpty] = pick(quantifiers);
      // A body that may be empty gets one more character to read: \b under * can become (\ba)*.
      // Then the quantifier alone decides whether the whole may be empty.
      return { source: `(${first.source}${first.maybeEmpty ? pick(reading) : ''})${sign}`, maybeEmpty };
    }
    return { source: `(?${pick(['=', '!', '<=', '<!'])}${first.source})`, maybeEmpty: true };
  };
  const characters = ['a', 'b', 'A', 'c', ' ', 'k', '\u212a', 's', '😀', '\ud83d', 'é'];
  const wrong: unknown[] = [];
  for (let round = 0; round < 10_000; round++) {
    const { source } = create(4);
    const text = Array.from({ length: number(9) }, () => pick(characters)).join('');
    const expected = nativeMatches(source, text);
    // The neighbours a and b are word characters outside the searched range: if \b, ^ or a look
    // saw them, the result would differ. Positions come out one too high and are shifted back.
    const found = new LinearPattern(source).findIn(`a${text}b`, 1, text.length + 1).map((at) => at - 1);
    if (`${found}` !== `${expected}`) wrong.push({ source, text, found, expected });
  }
  expect(wrong).toEqual([]);
});

test('no pattern and no text takes long', () => {
  const sources = [
    '(a+)+$',
    '(a|aa)+$',
    '(?=(a+)+$)b',
    '(.*)*x',
    '.*.*.*x',
    'a(.*b)?',
    '(a|b)*a(a|b){20}c',
    '(a{50}){50}b',
  ];
  const { pick } = createRandom(1);
  // The random mix is hard on (a|b)*a(a|b){20}c, where it matters which of the last 21 characters
  // were an a.
  const texts = ['a'.repeat(8192), Array.from({ length: 8192 }, () => pick(['a', 'b'])).join('')];
  const slow = sources.filter((source) => {
    const pattern = new LinearPattern(source);
    // What other programs take of the processor doesn't count.
    const start = process.threadCpuUsage();
    for (const text of texts) pattern.findIn(text, 0, text.length);
    // In microseconds: two seconds for both texts together.
    return process.threadCpuUsage(start).user > 2_000_000;
  });
  expect(slow).toEqual([]);
});

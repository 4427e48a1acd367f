/*
 * Pins down how typed text becomes a number: while it is being typed, when its field is left, and
 * for a port.
 */
import { expect, test } from 'vitest';
import { parseNumberDraft, settleNumberDraft, typedPort } from './number-draft.ts';

// The same `1,000` is 1 as a decimal but 1000 as a whole number, where a separator before exactly
// three digits is dropped. Four hundred nines overflow to Infinity and so count as nothing.
test.each([
  ['12', { integer: true }, 12],
  ['-3', { integer: true }, -3],
  ['２２', { integer: true }, 22],
  ['12.5', { integer: true }, null],
  ['1,25', {}, 1.25],
  ['1,000', {}, 1],
  ['1,000', { integer: true }, 1000],
  ['12 500.000', { integer: true }, 12_500_000],
  ['1.25', { integer: true }, null],
  ['1,000,000', {}, null],
  ['1.', {}, null],
  ['.5', {}, null],
  ['', {}, null],
  ['-', {}, null],
  ['+1', {}, null],
  ['1e3', {}, null],
  [' 1.7 ', {}, 1.7],
  ['9'.repeat(400), {}, null],
])('the draft "%.12s" reads as a number or as nothing', (draft, range, value) => {
  expect(parseNumberDraft(draft, range)).toBe(value);
});

test('leaving a field clamps its number and gives the last one back for a text that is none', () => {
  const seconds = { min: 10, max: 300, integer: true };
  expect(settleNumberDraft('5', 15, seconds)).toBe(10);
  expect(settleNumberDraft('007000', 15, seconds)).toBe(300);
  // No whole number, so the current 15 stays instead of a rounded 13.
  expect(settleNumberDraft('12.5', 15, seconds)).toBe(15);
  expect(settleNumberDraft('', 15, seconds)).toBe(15);
});

test('of what is typed for a port its digits count', () => {
  expect(['２０22', ' 33 90x', '123456', 'x'].map(typedPort)).toEqual([2022, 3390, 12345, 0]);
});

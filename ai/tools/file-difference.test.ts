import { expect, test } from 'vitest';
import { changedParts, fileDifference } from './file-difference.ts';

test('shows all changed lines, and few of the others', () => {
  const before = Array.from({ length: 40 }, (_, index) => `${index}`);
  const after = before.with(10, 'ten').with(17, 'seventeen').toSpliced(35, 1);
  const parts = changedParts(fileDifference(before.join('\n'), after.join('\n')));
  const signs = { added: '+', removed: '-', same: '' };
  expect(parts.map((part) => (typeof part === 'number' ? part : signs[part.kind] + part.text))).toEqual([
    ...[7, '7', '8', '9', '-10', '+ten', '11', '12', '13', '14', '15', '16', '-17', '+seventeen'],
    ...['18', '19', '20', 11, '32', '33', '34', '-35', '36', '37', '38', '39'],
  ]);
});

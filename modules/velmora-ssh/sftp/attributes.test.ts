import { expect, test } from 'vitest';
import { completedFrom, isDirectory, isFile } from './attributes.ts';

test('servers that tell no type of a file still have folders, and files that can be written', () => {
  const line = 'drwxr-x--- 2 me us 4096 Jan 1 10:00 folder';
  expect(completedFrom(line, { size: 1 })).toEqual({ size: 1, mode: 0o040750 });
  expect(completedFrom(line, { mode: 0o700 })).toEqual({ mode: 0o040700 });
  expect(completedFrom('folder', { mode: 0o100644 })).toEqual({ mode: 0o100644 });
  expect([{}, { mode: 0o644 }, { mode: 0o100644 }, { mode: 0o010644 }].map(isFile)).toEqual([
    true,
    true,
    true,
    false,
  ]);
  expect(isDirectory(completedFrom(line, {}))).toBe(true);
});

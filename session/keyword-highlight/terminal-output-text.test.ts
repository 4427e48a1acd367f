/*
 * Checks the plain text left by cursor movement, erasing and wrapped rows, and the processor time
 * for long outputs.
 */
import { expect, test } from 'vitest';
import { terminalOutputToPlainText } from './terminal-output-text.ts';

test('plain text is what is left on the screen', () => {
  // In the last case \x1b[2K empties the line but leaves the column at 6, so Z follows six blanks.
  const cases: [output: string, text: string][] = [
    ['abc\rX', 'Xbc'],
    ['abc\b\bX', 'aXc'],
    ['a\tb', 'a       b'],
    ['hello\r\x1b[K\n\n', ''],
    ['10 %\r95 %\r\x1b[2Kdone \r\n\x1b]0;title\x07\x1b(B\x1b[m$ ls\x1b[3', 'done\n$ ls'],
    ['secret\x1b[1K\r\x1b[31mok', 'ok'],
    ['secret\x1b[1K\b\bX\x1b[1KY\x1b[2KZ', '      Z'],
  ];
  for (const [output, text] of cases) expect.soft(terminalOutputToPlainText(output)).toBe(text);
});

test('a command that was wrapped at the edge of a terminal stands in one line', () => {
  // At 9 columns, the ten characters of the first row make \r return to column 9, where c replaces
  // the blank. After exactly nine it returns to 0.
  const cases: [output: string, text: string][] = [
    ['$ echo ab \rcd\r\nabcd\r\n$', '$ echo abcd\nabcd\n$'],
    ['123456789\rX\r\n', 'X23456789'],
    ['1 %\r2 %', '2 %'],
  ];
  for (const [output, text] of cases) expect.soft(terminalOutputToPlainText(output, 9)).toBe(text);
});

test('no output takes long', () => {
  const length = 300_000;
  const began = process.threadCpuUsage();
  for (const [beginning, repeated] of [
    ['a'.repeat(length), '\x1b[1K'],
    ['a'.repeat(length), '\x1b[2Ka'],
    ['a', ' '],
    ['a', '\n'],
  ] as const) {
    // The final b keeps the long run of blanks or newlines from being trimmed as an ending.
    expect(terminalOutputToPlainText(`${beginning}${repeated.repeat(length / 4)}b`)).toMatch(/b$/);
  }
  // Of the processor's time: a busy machine gives it in pieces.
  expect(process.threadCpuUsage(began).user).toBeLessThan(10_000_000);
});

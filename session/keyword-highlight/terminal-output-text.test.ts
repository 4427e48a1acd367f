import { expect, test } from 'vitest';
import { terminalOutputToPlainText } from './terminal-output-text.ts';

test('plain text is what is left on the screen', () => {
  const cases: [output: string, text: string][] = [
    ['abc\rX', 'Xbc'],
    ['abc\b\bX', 'aXc'],
    ['a\tb', 'a       b'],
    ['hello\r\x1b[K\n\n', ''],
    ['10 %\r95 %\r\x1b[2Kdone \r\n\x1b]0;title\x07\x1b(B\x1b[m$ ls\x1b[3', 'done\n$ ls'],
    ['secret\x1b[1K\r\x1b[31mok', 'ok'],
  ];
  for (const [output, text] of cases) expect.soft(terminalOutputToPlainText(output)).toBe(text);
});

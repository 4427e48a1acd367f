import { tokenizeAnsi } from './control-sequences.ts';

const tabWidth = 8;

/** What a program's output would leave on endless paper. */
export function terminalOutputToPlainText(output: string): string {
  const lines: string[] = [];
  let line: string[] = [];
  let column = 0;

  function write(character: string): void {
    while (line.length < column) line.push(' ');
    line[column++] = character;
  }

  for (const { kind, raw, csiFinal, csiParameters } of tokenizeAnsi(output).tokens) {
    if (kind === 'control') {
      if (raw === '\b') column = Math.max(0, column - 1);
      if (csiFinal === 'K') eraseInLine(Number(csiParameters));
      continue;
    }
    for (const character of raw) {
      if (character === '\n') {
        lines.push(line.join(''));
        line = [];
        column = 0;
      } else if (character === '\r') {
        column = 0;
      } else if (character === '\t') {
        do write(' ');
        while (column % tabWidth !== 0);
      } else {
        write(character);
      }
    }
  }
  lines.push(line.join(''));
  return lines
    .map((text) => text.replace(/[ \t]+$/, ''))
    .join('\n')
    .replace(/\n+$/, '');

  function eraseInLine(part: number): void {
    if (part === 1) line.fill(' ', 0, column + 1);
    else line.length = part === 2 ? 0 : Math.min(line.length, column);
  }
}

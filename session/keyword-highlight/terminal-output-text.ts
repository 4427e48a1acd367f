import { tokenizeAnsi } from './control-sequences.ts';

const tabWidth = 8;

/**
 * What a screen shows, up to its last character: behind it come the rows that are still free, and the way back to the
 * cursor. So what is printed next follows on it.
 */
export function withoutFreeRows(screen: string): string {
  const { tokens } = tokenizeAnsi(screen);
  let end = screen.length;
  for (const { kind, raw } of tokens.reverse()) {
    const text = kind === 'text' ? raw.replace(/(?<![\r\n])[\r\n]+$/, '') : '';
    end -= raw.length - text.length;
    if (text) break;
  }
  return screen.slice(0, end);
}

/**
 * What a program's output would leave on endless paper. `columns`: of the terminal that it was made for. A shell goes
 * back to the beginning of a row where a long command goes on in the next one.
 */
export function terminalOutputToPlainText(output: string, columns = Number.POSITIVE_INFINITY): string {
  const lines: string[] = [];
  let line: string[] = [];
  let column = 0;
  /** The line is blank up to here: it would take long to erase that again and again. */
  let blank = 0;

  function write(character: string): void {
    blank = Math.min(blank, column);
    line[column++] = character;
  }

  function endLine(): void {
    // Where nothing was written, the line has gaps.
    lines.push(Array.from(line, (character) => character ?? ' ').join(''));
    line = [];
    column = 0;
  }

  for (const { kind, raw, csiFinal, csiParameters } of tokenizeAnsi(output).tokens) {
    if (kind === 'control') {
      if (raw === '\b') column = Math.max(0, column - 1);
      if (csiFinal === 'K') eraseInLine(Number(csiParameters));
      continue;
    }
    for (const character of raw) {
      if (character === '\n') {
        endLine();
      } else if (character === '\r') {
        // After its last character the cursor is still in the row.
        column = column > columns ? column - 1 - ((column - 1) % columns) : 0;
      } else if (character === '\t') {
        do write(' ');
        while (column % tabWidth !== 0);
      } else {
        write(character);
      }
    }
  }
  endLine();
  // A pattern for it would look at each blank of a long row again.
  return lines
    .map((text) => text.trimEnd())
    .join('\n')
    .trimEnd();

  function eraseInLine(part: number): void {
    if (part === 1) {
      line.fill(' ', blank, column + 1);
      blank = column + 1;
    } else if (part === 2) line = [];
    else line.length = Math.min(line.length, column);
  }
}

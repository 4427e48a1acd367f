import type { Terminal } from '@xterm/xterm';

interface Point {
  clientX: number;
  clientY: number;
}

/** A place in screen and scrollback as one number: lines times columns, and the column. */
export type CellIndex = number;

/** The cell below a point, or the nearest one. */
export function cellAt(terminal: Terminal, { clientX, clientY }: Point): CellIndex {
  const { left, top, width, height } = screenBox(terminal);
  const { cols, rows } = terminal;
  const column = Math.floor(((clientX - left) * cols) / width);
  const row = Math.floor(((clientY - top) * rows) / height);
  return (terminal.buffer.active.viewportY + clamp(row, rows)) * cols + clamp(column, cols);
}

/** In cells, to both sides. A file without spaces is one word, and one line. */
const longestWord = 16_384;

/** Start and end of the word, path or address there; empty when there is none. It may go on in the next line. */
export function wordAt(terminal: Terminal, cell: CellIndex): [start: CellIndex, end: CellIndex] {
  const { cols, buffer } = terminal;
  // Behind the last line, a full buffer gives the first one again.
  const last = Math.min(buffer.active.length * cols, cell + longestWord);
  const first = Math.max(0, cell - longestWord);
  const isWord = (at: CellIndex) => {
    const there = buffer.active.getLine(Math.floor(at / cols))?.getCell(at % cols);
    // The second half of a wide character has no width.
    return there !== undefined && (there.getWidth() === 0 || /^[^\s"'`()[\]{}<>|;,]/.test(there.getChars()));
  };
  const isLineStart = (at: CellIndex) =>
    at % cols === 0 && !buffer.active.getLine(Math.floor(at / cols))?.isWrapped;
  if (!isWord(cell)) return [cell, cell];
  let start = cell;
  while (start > first && !isLineStart(start) && isWord(start - 1)) start--;
  let end = cell + 1;
  while (end < last && !isLineStart(end) && isWord(end)) end++;
  return [start, end];
}

/** From the beginning of the line, which may lie some rows above, or the last part of it. */
export function textBeforeCursor({ buffer: { active } }: Terminal): string {
  let row = active.baseY + active.cursorY;
  let text = active.getLine(row)?.translateToString(false, 0, active.cursorX) ?? '';
  while (row > 0 && text.length < longestWord && active.getLine(row)?.isWrapped)
    text = (active.getLine(--row)?.translateToString() ?? '') + text;
  return text;
}

/** Where a cell begins, in pixels of the page. */
export function pointOf(terminal: Terminal, column: number, row: number): { x: number; y: number } {
  const { left, top, width, height } = screenBox(terminal);
  const { cols, rows, buffer } = terminal;
  return {
    x: left + (column * width) / cols,
    y: top + ((row - buffer.active.viewportY) * height) / rows,
  };
}

function screenBox({ element }: Terminal): DOMRect {
  return element?.querySelector('.xterm-screen')?.getBoundingClientRect() ?? new DOMRect(0, 0, 1, 1);
}

const clamp = (value: number, count: number) => Math.min(Math.max(value, 0), count - 1);

import type { Terminal } from '@xterm/xterm';
import type { TerminalSize } from '#contract/terminal-size.ts';
import { showRow } from './xterm-internals.ts';

/** Lines that wrap anew have other rows. The text at the top stays there, unless the newest lines are shown. */
export function resizeInPlace(terminal: Terminal, { cols, rows }: TerminalSize): void {
  const { active } = terminal.buffer;
  const isWrapped = (row: number) => active.getLine(row)?.isWrapped;
  const startOfLine = (row: number) => {
    let start = row;
    while (start > 0 && isWrapped(start)) start--;
    return start;
  };
  const isAtEnd = active.viewportY >= active.baseY;
  const top = startOfLine(active.viewportY);
  const before = (active.viewportY - top) * terminal.cols;
  // Counted up from the cursor: more rows may push the oldest lines out.
  let linesToCursor = 0;
  for (let row = active.baseY + active.cursorY; row > top; row--) if (!isWrapped(row)) linesToCursor++;
  terminal.resize(cols, rows);
  let row = startOfLine(active.baseY + active.cursorY);
  for (; linesToCursor > 0 && row > 0; linesToCursor--) row = startOfLine(row - 1);
  showRow(terminal, isAtEnd ? active.baseY : Math.min(row + Math.floor(before / cols), active.baseY));
}

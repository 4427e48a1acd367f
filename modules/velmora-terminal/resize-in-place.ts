import type { Terminal } from '@xterm/xterm';
import type { TerminalSize } from '#contract/terminal-size.ts';
import { showRow } from './xterm-internals.ts';

/** Lines that wrap anew have other rows. The text at the top stays there, unless the newest lines are shown. */
export function resizeInPlace(terminal: Terminal, { cols, rows }: TerminalSize): void {
  const { active } = terminal.buffer;
  const isAtEnd = active.viewportY >= active.baseY;
  let start = active.viewportY;
  while (start > 0 && active.getLine(start)?.isWrapped) start--;
  const before = (active.viewportY - start) * terminal.cols;
  const line = isAtEnd ? undefined : terminal.registerMarker(start - active.baseY - active.cursorY);
  terminal.resize(cols, rows);
  const row = line && line.line >= 0 ? line.line + Math.floor(before / cols) : active.baseY;
  line?.dispose();
  showRow(terminal, Math.min(row, active.baseY));
}

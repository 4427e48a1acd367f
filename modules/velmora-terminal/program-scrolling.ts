import type { Terminal } from '@xterm/xterm';
import type { ProgramScroll } from '#contract/terminal-view.ts';
import { arrowKey } from './arrow-key.ts';
import { cellAt } from './terminal-cells.ts';

/** After so many milliseconds without scrolling, another program may have the screen. */
const pause = 1000;

/** Scrolls a program that has the screen to itself: tmux by its own command, as it would hand on the keys, all others by arrow keys. */
export class ProgramScrolling {
  private readonly terminal: Terminal;
  private readonly scrollTmux: (scroll: ProgramScroll) => Promise<boolean>;
  private lines = 0;
  private isScrolling = false;
  private takesKeys = false;
  private lastTime = 0;

  /** `scrollTmux` answers whether tmux is there. */
  constructor(terminal: Terminal, scrollTmux: (scroll: ProgramScroll) => Promise<boolean>) {
    this.terminal = terminal;
    this.scrollTmux = scrollTmux;
  }

  async scroll(lines: number, at: MouseEvent): Promise<void> {
    const now = performance.now();
    if (now - this.lastTime > pause) this.takesKeys = false;
    this.lastTime = now;
    this.lines += lines;
    if (this.isScrolling) return;
    this.isScrolling = true;
    while (this.lines) {
      const taken = this.lines;
      this.lines = 0;
      const cell = cellAt(this.terminal, at);
      const { cols } = this.terminal;
      const place = { column: cell % cols, row: Math.floor(cell / cols) };
      this.takesKeys ||= !(await this.scrollTmux({ lines: taken, ...place }));
      if (!this.takesKeys) continue;
      this.terminal.input(arrowKey(this.terminal, taken > 0 ? 'down' : 'up').repeat(Math.abs(taken)));
    }
    this.isScrolling = false;
  }
}

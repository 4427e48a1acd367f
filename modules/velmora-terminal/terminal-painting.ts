import type { Terminal } from '@xterm/xterm';
import { setVisible } from './xterm-internals.ts';

/** In milliseconds, while output floods in: painting each frame takes longer than reading what it shows. */
const floodInterval = 50;
/** So many characters between two paintings are a flood: no one could read them. */
const floodLength = 32_768;

/** Decides when a terminal is painted. Its contents are always up to date. */
export class TerminalPainting {
  private readonly terminal: Terminal;
  private isShown = false;
  private taken = 0;
  private pause: ReturnType<typeof setTimeout> | undefined;

  constructor(terminal: Terminal) {
    this.terminal = terminal;
  }

  show(isShown: boolean): void {
    clearTimeout(this.pause);
    this.pause = undefined;
    this.isShown = isShown;
    setVisible(this.terminal, isShown);
  }

  /** Before the terminal takes in so many characters. */
  expect(length: number): void {
    this.taken += length;
    if (!this.isShown || this.pause || this.taken < floodLength) return;
    this.taken = 0;
    setVisible(this.terminal, false);
    this.pause = setTimeout(() => {
      this.pause = undefined;
      setVisible(this.terminal, true);
      // The flood goes on, or is over.
      this.taken = this.taken < floodLength ? 0 : floodLength;
    }, floodInterval);
  }
}

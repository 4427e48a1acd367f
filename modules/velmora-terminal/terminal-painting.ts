import type { Terminal } from '@xterm/xterm';
import { letFieldFollow, setVisible } from './xterm-internals.ts';

/** In milliseconds, while output floods in: painting each frame takes longer than reading what it shows. */
const floodInterval = 50;
/** So many characters between two paintings are a flood: no one could read them. */
const floodLength = 32_768;

/** Decides when a terminal is painted. Its contents are always up to date. */
export class TerminalPainting {
  private readonly terminal: Terminal;
  private readonly letFieldFollow: (follows: boolean) => void;
  private isShown = false;
  private taken = 0;
  private pause: ReturnType<typeof setTimeout> | undefined;

  constructor(terminal: Terminal) {
    this.terminal = terminal;
    this.letFieldFollow = letFieldFollow(terminal);
  }

  show(isShown: boolean): void {
    clearTimeout(this.pause);
    this.pause = undefined;
    this.isShown = isShown;
    this.paint(isShown);
  }

  /** Before the terminal takes in so many characters. */
  expect(length: number): void {
    this.taken += length;
    if (!this.isShown || this.pause || this.taken < floodLength) return;
    this.taken = 0;
    this.paint(false);
    this.pause = setTimeout(() => {
      this.pause = undefined;
      this.paint(true);
      // The flood goes on, or is over.
      this.taken = this.taken < floodLength ? 0 : floodLength;
    }, floodInterval);
  }

  private paint(isOn: boolean): void {
    setVisible(this.terminal, isOn);
    this.letFieldFollow(isOn);
  }
}

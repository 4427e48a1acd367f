import { Unicode11Addon } from '@xterm/addon-unicode11';
import { Terminal } from '@xterm/xterm';
import type { TerminalSize } from '#contract/terminal-size.ts';
import { leaveOutHidden, moveLinesAbove, setCharacterWidths, shareLinks } from './xterm-internals.ts';

/** In UTF-16 units. Between two pieces, xterm.js leaves the page its turns. */
const pieceLength = 32_768;

/** Older lines that come after the screen below them. Drawn apart, they move nothing that is seen or selected. */
export class LinesAbove {
  private readonly terminal: Terminal;
  /** Null: it has none above it that could still come. */
  private screen: object | null = null;

  constructor(terminal: Terminal) {
    this.terminal = terminal;
    const forget = () => {
      this.screen = null;
      return false;
    };
    // Who clears a terminal and its scrollback wants none of it back.
    terminal.parser.registerEscHandler({ final: 'c' }, forget);
    terminal.parser.registerCsiHandler({ final: 'J' }, ([part]) => part === 3 && forget());
  }

  /** To be called when a screen is drawn that may have more lines above it. */
  expect(): void {
    this.screen = {};
  }

  /** Draws whole lines that were made for a terminal of this size. The result puts them in their place. */
  async prepare(text: string, { cols, rows }: TerminalSize): Promise<() => void> {
    const { terminal, screen } = this;
    if (!screen) return () => {};
    const { scrollback = 0 } = terminal.options;
    const source = new Terminal({ cols, rows, scrollback, allowProposedApi: true, logLevel: 'off' });
    setCharacterWidths(source, new Unicode11Addon());
    shareLinks(terminal, source);
    leaveOutHidden(source);
    for (let at = 0; at < text.length; at += pieceLength) source.write(text.slice(at, at + pieceLength));
    await new Promise<void>((drawn) => source.write('', drawn));
    return () => {
      if (this.screen === screen) moveLinesAbove(source, terminal);
      source.dispose();
    };
  }
}

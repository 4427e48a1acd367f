import unicode from '@xterm/addon-unicode11';
import headless from '@xterm/headless';
import type { TerminalSize } from '#contract/terminal-size.ts';
import {
  keepLinksSimply,
  keepProgramsOnScreen,
  limitRepetitions,
  setCharacterWidths,
} from '#modules/velmora-terminal/xterm-internals.ts';
import { isWithinSequence, writeScreen } from './write-screen.ts';

/** Output that was made for a terminal of this size. */
export interface ScreenText extends TerminalSize {
  text: string;
}

export interface DrawnScreen extends ScreenText {
  /** How much of the text are older lines that can come later: the rest shows the same without them. */
  above: number;
}

/** In UTF-16 units. Fewer come with their screen. */
const manyAbove = 16_384;

/** No program needs more of a sequence that has begun but not ended. */
const longestBeginning = 4096;

/** The shortest output that shows what all of these together do, with so many lines above the screen. */
export async function drawScreen(texts: ScreenText[], scrollback: number): Promise<DrawnScreen> {
  const { cols, rows, text: lastText } = texts.at(-1) as ScreenText;
  // Its log would tell of each odd byte of a server.
  const terminal = new headless.Terminal({ cols, rows, scrollback, allowProposedApi: true, logLevel: 'off' });
  setCharacterWidths(terminal as never, new unicode.Unicode11Addon());
  limitRepetitions(terminal as never);
  keepLinksSimply(terminal as never);
  keepProgramsOnScreen(terminal as never);
  for (const { cols, rows, text } of texts) {
    terminal.resize(cols, rows);
    await new Promise<void>((resolve) => terminal.write(text, resolve));
  }
  // The rest of an unfinished sequence comes with the next output.
  const unfinished = isWithinSequence(terminal) ? lastSequence(lastText) : '';
  const { text, above } = writeScreen(terminal);
  terminal.dispose();
  return { cols, rows, text: text + unfinished, above: above < manyAbove ? 0 : above };
}

function lastSequence(text: string): string {
  const start = Math.max(...['\x1b', '\x90', '\x9b', '\x9d'].map((begin) => text.lastIndexOf(begin)));
  return start < 0 ? '' : text.slice(start, start + longestBeginning);
}

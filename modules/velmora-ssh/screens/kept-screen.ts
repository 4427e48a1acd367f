import type { TerminalSize } from '#contract/terminal-size.ts';
import { createTerminalModes } from '#modules/velmora-ssh/terminal/terminal-modes.ts';
import type { ScreenText } from './draw-screen.ts';
import { drawInThread } from './screen-thread.ts';

/** What a terminal has shown, kept for a page that has not seen it. */
export interface KeptScreen {
  add(text: string): void;
  resize(size: TerminalSize): void;
  /** Sequences that bring a fresh terminal into the modes that this one has now. */
  modes(): string;
  /** Output that shows the same in a fresh terminal of the size that it names. */
  read(): Promise<ScreenText>;
}

/** UTF-16 units of new output that are worth a drawing. Most sessions never get there before somebody looks. */
const enoughToDraw = 262_144;
/** More than this comes faster than it can be drawn. Then the newest of it has to do. */
const mostToDraw = 4_194_304;
const newest = 1_048_576;

export function createKeptScreen(size: TerminalSize, scrollback: number): KeptScreen {
  const modes = createTerminalModes();
  let drawn: ScreenText = { ...size, text: '' };
  /** As it came, with the sizes that it came for. */
  let since: ScreenText[] = [];
  let sinceLength = 0;
  let drawing: Promise<void> | null = null;

  async function draw() {
    const texts = [drawn, ...since];
    since = [];
    sinceLength = 0;
    // What can't be drawn now never will be.
    drawn = await drawInThread(texts, scrollback).catch(() => ({ ...size, text: modes.toString() }));
    drawing = null;
  }

  /** What is left may begin within a sequence or a character. */
  function forgetOldest() {
    const text = since.map((each) => each.text).join('');
    const excess = text.length - newest;
    const start = text.indexOf('\n', excess) + 1 || excess;
    since = [{ ...size, text: `\x1bc${modes}${text.slice(start)}` }];
    sinceLength = newest;
  }

  return {
    add(text) {
      modes.follow(text);
      const last = since.at(-1);
      if (last) last.text += text;
      else since.push({ ...size, text });
      sinceLength += text.length;
      if (sinceLength > mostToDraw) forgetOldest();
      // A long history is worth more output, since it is drawn again each time.
      if (sinceLength >= Math.max(enoughToDraw, 2 * drawn.text.length)) drawing ??= draw();
    },
    resize(next) {
      size = next;
      since.push({ ...size, text: '' });
    },
    modes: () => modes.toString(),
    async read() {
      while (drawing || since.length > 0) {
        drawing ??= draw();
        await drawing;
      }
      return drawn;
    },
  };
}

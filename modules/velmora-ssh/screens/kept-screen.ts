import type { TerminalSize } from '#contract/terminal-size.ts';
import { createTerminalModes, isFullScreen } from '#modules/velmora-ssh/terminal/terminal-modes.ts';
import type { DrawnScreen, ScreenText } from './draw-screen.ts';
import { drawInThread } from './screen-thread.ts';

/** What a terminal has shown, kept for a page that has not seen it. */
export interface KeptScreen {
  add(text: string): void;
  resize(size: TerminalSize): void;
  /** Sequences that bring a fresh terminal into the modes that this one has now. */
  modes(): string;
  /**
   * Output that shows the same in a fresh terminal of the size that it names. Without what comes meanwhile, which may never
   * end.
   */
  read(): Promise<DrawnScreen>;
}

/** UTF-16 units of new output that are worth a look. Most sessions never get there before a page takes over. */
const enough = 262_144;
/** More than this comes faster than it can be drawn. Then the newest of it has to do. */
const tooMuch = 4_194_304;
const newest = 1_048_576;
/** Pieces are joined up to here: to look through one long text, it would first be copied as a whole. */
const longPiece = 16_384;

export function createKeptScreen(size: TerminalSize, scrollback: number): KeptScreen {
  const modes = createTerminalModes();
  let drawn: DrawnScreen = { ...size, text: '', above: 0 };
  /** As it came, with the sizes that it came for. */
  let since: ScreenText[] = [];
  let sinceLength = 0;
  /** What has to be kept anyway is no reason to begin again. */
  let limit = enough;
  let drawing: Promise<DrawnScreen> | null = null;

  function draw(): Promise<DrawnScreen> {
    const texts = [drawn, ...since];
    since = [];
    sinceLength = 0;
    const own = drawInThread(texts, scrollback)
      // What can't be drawn now never will be.
      .catch(() => ({ ...size, text: modes.toString(), above: 0 }))
      .then((result) => {
        if (drawing === own) {
          drawn = result;
          limit = Math.max(enough, 2 * drawn.text.length);
          drawing = null;
        }
        return result;
      });
    drawing = own;
    return own;
  }

  /** Drawing costs as much as a page needs for it, so a log that floods by is only cut. */
  function shorten() {
    const lines = isFullScreen(modes.toString()) ? null : lastLines(since, scrollback + size.rows);
    if (lines) beginWith(lines);
    else if (!drawing) void draw();
    else if (sinceLength > tooMuch) {
      const text = since.map((each) => each.text).join('');
      const start = text.indexOf('\n', text.length - newest) + 1 || text.length - newest;
      beginWith([{ ...size, text: text.slice(start) }]);
    }
  }

  /** As if there had never been anything before it. */
  function beginWith(texts: ScreenText[]) {
    drawing = null;
    drawn = { ...size, text: modes.toString(), above: 0 };
    since = texts;
    sinceLength = texts.reduce((sum, { text }) => sum + text.length, 0);
    limit = Math.max(enough, 2 * sinceLength);
  }

  return {
    add(text) {
      modes.follow(text);
      const last = since.at(-1);
      if (last && last.text.length < longPiece) last.text += text;
      else since.push({ ...size, text });
      sinceLength += text.length;
      if (sinceLength > limit) shorten();
    },
    resize(next) {
      size = next;
      since.push({ ...size, text: '' });
    },
    modes: () => modes.toString(),
    async read() {
      while (drawing) await drawing;
      return since.length > 0 ? draw() : drawn;
    },
  };
}

/** Null when there are no more lines than these. */
function lastLines(texts: ScreenText[], count: number): ScreenText[] | null {
  let line = 0;
  for (const [at, each] of [...texts.entries()].reverse()) {
    const { text } = each;
    for (let end = text.length; end > 0; ) {
      end = text.lastIndexOf('\n', end - 1);
      if (end >= 0 && line++ === count)
        return [{ ...each, text: text.slice(end + 1) }, ...texts.slice(at + 1)];
    }
  }
  return null;
}

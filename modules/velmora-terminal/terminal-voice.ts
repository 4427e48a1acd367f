import type { IMarker, Terminal } from '@xterm/xterm';
import styles from './terminal-voice.module.css';

/** In milliseconds. What follows sooner belongs to it. */
const pause = 300;

/** What a screen reader knows of. */
interface Heard {
  lines: string[];
  columns: number;
  /** Where the first line is by now. Null: a full-screen program has nothing above the screen. */
  top: IMarker | null;
}

/**
 * Lets a screen reader find the lines on the screen, and tells it what is new there each time that the output rests: so a
 * flood costs nothing, and who listens hears its end. The mode that xterm.js has for this takes time for each character, and
 * leaves in its field what was typed, passwords too.
 */
export function giveVoice(
  terminal: Terminal,
  view: HTMLElement,
  isShown: () => boolean,
  tell: (text: string) => void,
): void {
  const list = document.createElement('div');
  list.className = styles.lines ?? '';
  list.translate = false;
  view.append(list);
  const heard = new Map<string, Heard>();

  const look = () => {
    if (!isShown()) return;
    const { cols: columns, rows } = terminal;
    const { active } = terminal.buffer;
    const { type, viewportY } = active;
    const lines = Array.from(
      { length: rows },
      (_, row) => active.getLine(viewportY + row)?.translateToString(true) ?? '',
    );
    show(lines, list);

    const isFullScreen = type === 'alternate';
    const before = heard.get(type);
    const formerTop = before?.top ? before.top.line : 0;
    before?.top?.dispose();
    // The next full-screen program begins with an empty screen.
    if (!isFullScreen) heard.clear();
    const top = isFullScreen ? null : terminal.registerMarker(viewportY - active.baseY - active.cursorY);
    heard.set(type, { lines, columns, top });
    // In another width all lines are wrapped anew.
    if (before && before.columns !== columns) return;
    // Farther back than the terminal remembers, nothing is known.
    const known = formerTop < 0 ? [] : (before?.lines ?? []);
    const news = lines.map((line, row) => {
      // A full-screen program scrolls by drawing its lines elsewhere.
      if (isFullScreen && known.includes(line)) return '';
      const former = known[viewportY + row - formerTop] ?? '';
      // As somebody types on.
      if (!isFullScreen && line.startsWith(former)) return line.slice(former.length);
      return fromChangedWord(former, line);
    });
    const text = news.filter((line) => line.trim()).join('\n');
    if (text) tell(text);
  };

  let resting: ReturnType<typeof setTimeout> | undefined;
  terminal.onRender(() => {
    clearTimeout(resting);
    resting = setTimeout(look, pause);
  });
}

function show(lines: string[], list: HTMLElement): void {
  while (list.childElementCount > lines.length) list.lastElementChild?.remove();
  for (const [row, line] of lines.entries()) {
    const element = list.children[row] ?? list.appendChild(document.createElement('div'));
    if (element.textContent !== line) element.textContent = line;
  }
}

/** All from the first word that has changed. */
function fromChangedWord(before: string, now: string): string {
  let same = 0;
  while (same < now.length && now[same] === before[same]) same++;
  return now.slice(now.lastIndexOf(' ', same) + 1);
}

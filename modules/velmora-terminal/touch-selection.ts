import type { IDisposable, Terminal } from '@xterm/xterm';
import type { TerminalSelection } from '#contract/terminal-view.ts';
import { type CellIndex, cellAt, pointOf, wordAt } from './terminal-cells.ts';
import styles from './touch-selection.module.css';

/** Milliseconds for each line that scrolls while a handle is held above or below the terminal. */
const scrollEvery = 60;

const handleWidth = 44;

/** Selects with a finger: a word first, which two handles make longer or shorter. */
export class TouchSelection {
  private readonly terminal: Terminal;
  private readonly view: HTMLElement;
  private readonly report: (selection: TerminalSelection | null) => void;
  private readonly handles: Record<'start' | 'end', HTMLElement>;
  private readonly following: IDisposable[];
  private isShown = false;
  private reported = '';

  constructor(terminal: Terminal, view: HTMLElement, report: (selection: TerminalSelection | null) => void) {
    this.terminal = terminal;
    this.view = view;
    this.report = report;
    this.handles = { start: this.createHandle('start'), end: this.createHandle('end') };
    this.following = [
      terminal.onSelectionChange(() => {
        if (!this.isShown) return;
        if (terminal.hasSelection()) this.show();
        else this.hide();
      }),
      // It moves with the text, whatever makes that scroll.
      terminal.onRender(() => this.isShown && this.show()),
    ];
  }

  selectWord(at: PointerEvent): void {
    const [start, end] = wordAt(this.terminal, cellAt(this.terminal, at));
    if (start === end) this.terminal.clearSelection();
    else this.select(start, end);
  }

  /** With the handles. Without a selection, tells where the finger was: something may be pasted there. */
  offer(at: PointerEvent): void {
    if (this.terminal.hasSelection()) {
      this.isShown = true;
      this.show();
    } else {
      const { left, top } = this.view.getBoundingClientRect();
      const y = at.clientY - top;
      this.report({ text: '', x: at.clientX - left, top: y, bottom: y });
    }
  }

  hide(): void {
    this.isShown = false;
    this.reported = '';
    for (const handle of Object.values(this.handles)) handle.hidden = true;
    this.report(null);
  }

  dispose(): void {
    for (const each of this.following) each.dispose();
  }

  private select(start: CellIndex, end: CellIndex): void {
    const { cols } = this.terminal;
    this.terminal.select(start % cols, Math.floor(start / cols), end - start);
  }

  private show(): void {
    const range = this.terminal.getSelectionPosition();
    if (!range) return;
    const { left, top } = this.view.getBoundingClientRect();
    const lineHeight = pointOf(this.terminal, 0, 1).y - pointOf(this.terminal, 0, 0).y;
    const place = (name: 'start' | 'end') => {
      const point = pointOf(this.terminal, range[name].x, range[name].y);
      const [x, y] = [point.x - left, point.y - top];
      const handle = this.handles[name];
      handle.hidden = y < 0 || y > this.view.clientHeight;
      handle.style.translate = `${x}px ${y + lineHeight}px`;
      // Beside the selected text, unless a finger would have no room there.
      const isLeft = name === 'start' ? x >= handleWidth : x > this.view.clientWidth - handleWidth;
      handle.classList.toggle(styles.left ?? '', isLeft);
      return { x, y };
    };
    const start = place('start');
    const end = place('end');
    const text = this.terminal.getSelection();
    const isOneLine = start.y === end.y;
    const selection: TerminalSelection = {
      text,
      x: isOneLine ? (start.x + end.x) / 2 : this.view.clientWidth / 2,
      top: start.y,
      bottom: end.y + lineHeight,
    };
    const facts = JSON.stringify(selection);
    if (facts !== this.reported) this.report(selection);
    this.reported = facts;
  }

  private createHandle(name: 'start' | 'end'): HTMLElement {
    const handle = document.createElement('div');
    handle.className = styles.handle ?? '';
    handle.dataset.selectionHandle = name;
    handle.hidden = true;
    handle.addEventListener('pointerdown', (event) => {
      event.preventDefault();
      event.stopPropagation();
      this.drag(handle, name, event);
    });
    // Those that browsers make of a tap would end the selection.
    handle.addEventListener('mousedown', (event) => event.stopPropagation());
    this.view.append(handle);
    return handle;
  }

  private drag(handle: HTMLElement, name: 'start' | 'end', down: PointerEvent): void {
    const range = this.terminal.getSelectionPosition();
    if (!range) return;
    const { cols } = this.terminal;
    const fixed = name === 'start' ? range.end : range.start;
    const anchor = fixed.y * cols + fixed.x;
    const held = pointOf(this.terminal, range[name].x, range[name].y);
    const middle = (pointOf(this.terminal, 0, 1).y - pointOf(this.terminal, 0, 0).y) / 2;
    /** From the finger to the text that it moves, so that the finger doesn't hide it. */
    const [awayX, awayY] = [held.x - down.clientX, held.y + middle - down.clientY];
    let finger = down;
    const follow = () => {
      const cell = cellAt(this.terminal, {
        clientX: finger.clientX + awayX,
        clientY: finger.clientY + awayY,
      });
      if (cell < anchor) this.select(cell, anchor);
      else this.select(anchor, Math.max(cell, anchor + 1));
    };
    const scrolling = setInterval(() => {
      const { top, bottom } = this.view.getBoundingClientRect();
      const y = finger.clientY + awayY;
      const lines = y < top ? -1 : y > bottom ? 1 : 0;
      if (!lines) return;
      this.terminal.scrollLines(lines);
      follow();
    }, scrollEvery);
    const end = new AbortController();
    const { signal } = end;
    const release = () => {
      clearInterval(scrolling);
      end.abort();
    };
    handle.setPointerCapture(down.pointerId);
    handle.addEventListener(
      'pointermove',
      (event) => {
        finger = event;
        follow();
      },
      { signal },
    );
    handle.addEventListener('lostpointercapture', release, { signal });
  }
}

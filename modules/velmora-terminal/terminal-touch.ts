import type { Terminal } from '@xterm/xterm';
import type { TerminalViewEvents } from '#contract/terminal-view.ts';
import { arrowKey } from './arrow-key.ts';
import { DirectionKeys } from './direction-keys.ts';
import { FingerScrolling } from './finger-scrolling.ts';
import { ProgramScrolling } from './program-scrolling.ts';
import type { Stillness } from './stillness.ts';
import { followTouches, type TouchActions } from './touch-gestures.ts';
import { TouchSelection } from './touch-selection.ts';

interface Touched {
  events(): Partial<TerminalViewEvents>;
  isEditable(): boolean;
  stillness: Stillness;
  /** How much larger than at the beginning of the pinch. */
  zoom(factor: number): void;
  endZoom(): void;
}

/**
 * One finger scrolls. After a long press, which selects a word, it moves the cursor instead, and the selection is gone. Two
 * taps select a word as well, two fingers change the size.
 */
export class TerminalTouch implements TouchActions {
  private readonly terminal: Terminal;
  private readonly touched: Touched;
  private readonly scrolling: FingerScrolling;
  private readonly selection: TouchSelection;
  private readonly unlisten: () => void;
  private keys: DirectionKeys | null = null;

  constructor(terminal: Terminal, view: HTMLElement, touched: Touched) {
    this.terminal = terminal;
    this.touched = touched;
    this.scrolling = new FingerScrolling(
      terminal,
      new ProgramScrolling(terminal, async (scroll) => {
        // Without a connection there is nothing to scroll.
        if (!touched.isEditable()) return true;
        return (await touched.events().onScrollProgram?.(scroll)) ?? false;
      }),
    );
    this.selection = new TouchSelection(terminal, view, (selection) => {
      if (!selection?.text) touched.stillness.end();
      touched.events().onTouchSelection?.(selection);
    });
    this.unlisten = followTouches(view, this);
  }

  dispose(): void {
    this.unlisten();
    this.scrolling.stop();
    this.keys?.end('cancelled');
    this.selection.dispose();
  }

  /** The user types: that happens where the cursor is. */
  endCoasting(): void {
    this.scrolling.endCoasting();
  }

  touch(): void {
    this.scrolling.stop();
    if (!this.terminal.hasSelection()) this.selection.hide();
  }

  drag(at: PointerEvent): void {
    this.scrolling.drag(at);
  }

  release(at: PointerEvent): void {
    this.scrolling.release(at);
  }

  hold(at: PointerEvent): void {
    navigator.vibrate?.(10);
    this.selection.hide();
    this.touched.stillness.begin();
    this.selection.selectWord(at);
    if (!this.touched.isEditable()) return;
    this.keys = new DirectionKeys(
      at,
      (direction) => {
        this.touched.stillness.end();
        this.terminal.input(arrowKey(this.terminal, direction));
      },
      (gesture) => this.touched.events().onDirectionGesture?.(gesture),
    );
  }

  dragHeld(at: PointerEvent): void {
    this.keys?.point(at);
  }

  releaseHeld(at: PointerEvent, cancelled: boolean): void {
    const { keys } = this;
    this.keys = null;
    keys?.end(keys.isUsed && !cancelled ? 'ended' : 'cancelled');
    if (!keys?.isUsed) this.selection.offer(at);
  }

  pinch(factor: number): void {
    this.touched.zoom(factor);
  }

  releasePinch(): void {
    this.touched.endZoom();
  }

  selected(at: PointerEvent): void {
    if (this.terminal.getSelection().trim()) {
      this.touched.stillness.begin();
      this.selection.offer(at);
    } else this.terminal.clearSelection();
  }
}

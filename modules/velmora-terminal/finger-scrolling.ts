import type { Terminal } from '@xterm/xterm';

/** Part of the speed that a millisecond of coasting leaves. */
const friction = 0.997;
/** Pixels a millisecond; slower, it stands. */
const restingSpeed = 0.02;
/** A finger that rested for so many milliseconds before it left doesn't throw. */
const restingTime = 50;

/** Scrolls under a finger and on after it, which xterm.js leaves to its users. */
export class FingerScrolling {
  private readonly terminal: Terminal;
  private finger: { y: number; time: number; speed: number } | null = null;
  private coasting = 0;
  /** Pixels that don't make a whole line yet. */
  private rest = 0;

  constructor(terminal: Terminal) {
    this.terminal = terminal;
  }

  stop(): void {
    cancelAnimationFrame(this.coasting);
    this.finger = null;
    this.rest = 0;
  }

  drag(at: PointerEvent): void {
    const { clientY: y, timeStamp: time } = at;
    const before = this.finger;
    this.finger = { y, time, speed: 0 };
    if (!before) return;
    const moved = before.y - y;
    this.finger.speed = (before.speed + moved / Math.max(time - before.time, 1)) / 2;
    this.scroll(moved, at);
  }

  release(at: PointerEvent): void {
    if (this.finger && at.timeStamp - this.finger.time < restingTime) {
      this.coast(this.finger.speed, performance.now(), at);
    }
    this.finger = null;
  }

  private coast(speed: number, before: number, at: PointerEvent): void {
    this.coasting = requestAnimationFrame((now) => {
      const passed = Math.min(Math.max(now - before, 0), 50);
      this.scroll(speed * passed, at);
      const slower = speed * friction ** passed;
      if (Math.abs(slower) > restingSpeed) this.coast(slower, now, at);
    });
  }

  private scroll(pixels: number, at: PointerEvent): void {
    const screen = this.terminal.element?.querySelector('.xterm-screen');
    if (!screen?.clientHeight) return;
    const lineHeight = screen.clientHeight / this.terminal.rows;
    this.rest += pixels;
    const lines = Math.trunc(this.rest / lineHeight);
    this.rest -= lines * lineHeight;
    if (lines) this.scrollLines(screen, lines, at);
  }

  private scrollLines(screen: Element, lines: number, { clientX, clientY }: PointerEvent): void {
    const { buffer, modes } = this.terminal;
    if (buffer.active.type === 'normal' && modes.mouseTrackingMode === 'none') {
      this.terminal.scrollLines(lines);
      return;
    }
    // A full-screen program scrolls by itself: it gets what a mouse wheel would send.
    const step = { clientX, clientY, deltaY: Math.sign(lines), deltaMode: WheelEvent.DOM_DELTA_LINE };
    for (let line = 0; line < Math.abs(lines); line++) {
      screen.dispatchEvent(new WheelEvent('wheel', { ...step, bubbles: true, cancelable: true }));
    }
  }
}

import type { Terminal } from '@xterm/xterm';
import { arrowKey } from './arrow-key.ts';

/** Part of the speed that a millisecond of coasting leaves. */
const friction = 0.997;
/** Pixels a millisecond; slower, it stands. */
const restingSpeed = 0.02;
/** A finger that rested for so many milliseconds before it left doesn't throw. */
const restingTime = 50;
/** What programs make of one step of a mouse wheel. */
const linesOfStep = 3;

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
    this.endCoasting();
    this.finger = null;
    this.rest = 0;
  }

  /** Called by a step of its own, it ends nothing: the next one isn't asked for yet. */
  endCoasting(): void {
    cancelAnimationFrame(this.coasting);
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
    const isMouse = this.terminal.modes.mouseTrackingMode !== 'none';
    const step = (screen.clientHeight / this.terminal.rows) * (isMouse ? linesOfStep : 1);
    this.rest += pixels;
    const steps = Math.trunc(this.rest / step);
    this.rest -= steps * step;
    if (steps) this.takeSteps(screen, steps, at);
  }

  private takeSteps(screen: Element, steps: number, { clientX, clientY }: PointerEvent): void {
    const { buffer, modes } = this.terminal;
    if (modes.mouseTrackingMode === 'none') {
      if (buffer.active.type === 'normal') this.terminal.scrollLines(steps);
      // A full-screen program scrolls by itself.
      else this.terminal.input(arrowKey(this.terminal, steps > 0 ? 'down' : 'up').repeat(Math.abs(steps)));
      return;
    }
    const wheel = { clientX, clientY, deltaY: Math.sign(steps), deltaMode: WheelEvent.DOM_DELTA_LINE };
    for (let taken = 0; taken < Math.abs(steps); taken++) {
      screen.dispatchEvent(new WheelEvent('wheel', { ...wheel, bubbles: true, cancelable: true }));
    }
  }
}

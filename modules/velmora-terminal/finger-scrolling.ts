import type { Terminal } from '@xterm/xterm';
import type { ProgramScrolling } from './program-scrolling.ts';

/** Part of the speed that a millisecond of coasting leaves. */
const friction = 0.997;
/** Pixels a millisecond; slower, it stands. */
const restingSpeed = 0.02;
/** A finger that rested for so many milliseconds before it left doesn't throw. */
const restingTime = 50;
/** What programs make of one step of a mouse wheel. */
const linesOfStep = 3;

/** Scrolls under a finger and on after it, which xterm.js leaves to its users, and programs by the wheel too. */
export class FingerScrolling {
  private readonly terminal: Terminal;
  private readonly program: ProgramScrolling;
  private finger: { y: number; time: number; speed: number } | null = null;
  private coasting = 0;
  /** Pixels that don't make a whole line yet. */
  private rest = 0;

  constructor(terminal: Terminal, program: ProgramScrolling) {
    this.terminal = terminal;
    this.program = program;
    terminal.attachCustomWheelEventHandler((event) => {
      if (!this.isProgramWithoutMouse || event.shiftKey) return true;
      event.preventDefault();
      const unit = [1, this.lineHeight, this.lineHeight * terminal.rows][event.deltaMode] ?? 1;
      this.scroll(event.deltaY * unit, event);
      return false;
    });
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

  private get screen(): Element | null | undefined {
    return this.terminal.element?.querySelector('.xterm-screen');
  }

  private get lineHeight(): number {
    return (this.screen?.clientHeight ?? 0) / this.terminal.rows;
  }

  private get isProgramWithoutMouse(): boolean {
    const { buffer, modes } = this.terminal;
    return modes.mouseTrackingMode === 'none' && buffer.active.type === 'alternate';
  }

  private scroll(pixels: number, at: MouseEvent): void {
    const { screen, lineHeight } = this;
    if (!screen || !lineHeight) return;
    const isMouse = this.terminal.modes.mouseTrackingMode !== 'none';
    const step = lineHeight * (isMouse ? linesOfStep : 1);
    this.rest += pixels;
    const steps = Math.trunc(this.rest / step);
    this.rest -= steps * step;
    if (steps) this.takeSteps(screen, steps, at);
  }

  private takeSteps(screen: Element, steps: number, at: MouseEvent): void {
    if (this.terminal.modes.mouseTrackingMode === 'none') {
      if (this.isProgramWithoutMouse) void this.program.scroll(steps, at);
      else this.terminal.scrollLines(steps);
      return;
    }
    const { clientX, clientY } = at;
    const wheel = { clientX, clientY, deltaY: Math.sign(steps), deltaMode: WheelEvent.DOM_DELTA_LINE };
    for (let taken = 0; taken < Math.abs(steps); taken++) {
      screen.dispatchEvent(new WheelEvent('wheel', { ...wheel, bubbles: true, cancelable: true }));
    }
  }
}

import type { DirectionGesture } from '#contract/terminal-view.ts';
import type { Direction } from './arrow-key.ts';

interface Point {
  clientX: number;
  clientY: number;
}

/** In CSS pixels: nearer to where it began, a finger points nowhere. */
const deadZone = 14;
/** So much farther out, the keys repeat a step faster. */
const speedStep = 36;
/** Milliseconds between two keys, by speed. */
const intervals = [0, 300, 140, 70, 35];

/** A finger that works like a joystick: it presses an arrow key again and again, faster the farther out it is. */
export class DirectionKeys {
  private readonly origin: Point;
  private readonly press: (direction: Direction) => void;
  private readonly report: (gesture: DirectionGesture) => void;
  private gesture: DirectionGesture = { phase: 'pending', speed: 0 };
  private next: ReturnType<typeof setTimeout> | undefined;

  constructor(
    origin: Point,
    press: (direction: Direction) => void,
    report: (gesture: DirectionGesture) => void,
  ) {
    this.origin = origin;
    this.press = press;
    this.report = report;
    report(this.gesture);
  }

  /** Whether an arrow has been pressed. */
  get isUsed(): boolean {
    return this.gesture.phase === 'active';
  }

  point({ clientX, clientY }: Point): void {
    const right = clientX - this.origin.clientX;
    const down = clientY - this.origin.clientY;
    const distance = Math.max(Math.abs(right), Math.abs(down));
    const isPointing = distance >= deadZone;
    if (!isPointing && !this.isUsed) return;
    const sideways = Math.abs(right) > Math.abs(down);
    const direction = sideways ? (right > 0 ? 'right' : 'left') : down > 0 ? 'down' : 'up';
    const speed = Math.min(4, 1 + Math.floor((distance - deadZone) / speedStep));
    const earlier = this.gesture;
    const now: DirectionGesture = isPointing
      ? { phase: 'active', direction, speed }
      : { phase: 'active', speed: 0 };
    if (now.direction === earlier.direction && now.speed === earlier.speed) return;
    this.gesture = now;
    this.report(now);
    clearTimeout(this.next);
    if (now.direction && now.direction !== earlier.direction) this.press(now.direction);
    this.repeat();
  }

  end(phase: 'ended' | 'cancelled'): void {
    clearTimeout(this.next);
    this.report({ phase, speed: 0 });
  }

  private repeat(): void {
    const { direction, speed } = this.gesture;
    if (!direction) return;
    this.next = setTimeout(() => {
      this.press(direction);
      this.repeat();
    }, intervals[speed]);
  }
}

import type { Terminal } from '@xterm/xterm';
import type { Unlisten } from '../../contract/listen.ts';

/** A finger that moves less than this taps, in CSS pixels. */
const tapSlop = 8;
/** Part of the speed that a millisecond of coasting leaves. */
const friction = 0.997;
/** Pixels a millisecond; slower, it stands. */
const restingSpeed = 0.02;

/** Scrolls under a finger, which xterm.js leaves to its users. `element` holds the terminal. */
export function scrollByTouch(element: HTMLElement, terminal: Terminal): Unlisten {
  const end = new AbortController();
  let finger: { id: number; y: number; time: number; speed: number; scrolls: boolean } | null = null;
  let coasting = 0;
  /** Pixels that don't make a whole line yet. */
  let rest = 0;

  const scroll = (pixels: number, at: { clientX: number; clientY: number }) => {
    const screen = element.querySelector('.xterm-screen');
    if (!screen?.clientHeight) return;
    const lineHeight = screen.clientHeight / terminal.rows;
    rest += pixels;
    const lines = Math.trunc(rest / lineHeight);
    rest -= lines * lineHeight;
    scrollLines(terminal, screen, lines, at);
  };

  const coast = (speed: number, before: number, at: PointerEvent) => {
    coasting = requestAnimationFrame((now) => {
      const passed = Math.min(now - before, 50);
      scroll(speed * passed, at);
      const slower = speed * friction ** passed;
      if (Math.abs(slower) > restingSpeed) coast(slower, now, at);
    });
  };

  const listen = (
    type: 'pointerdown' | 'pointermove' | 'pointerup' | 'pointercancel',
    handle: (event: PointerEvent) => void,
  ) =>
    element.addEventListener(type, (event) => event.pointerType === 'touch' && handle(event), {
      signal: end.signal,
    });

  listen('pointerdown', (event) => {
    cancelAnimationFrame(coasting);
    rest = 0;
    // A second finger is no scrolling.
    finger = event.isPrimary
      ? { id: event.pointerId, y: event.clientY, time: event.timeStamp, speed: 0, scrolls: false }
      : null;
  });
  listen('pointermove', (event) => {
    if (finger?.id !== event.pointerId) return;
    const moved = finger.y - event.clientY;
    if (!finger.scrolls && Math.abs(moved) < tapSlop) return;
    const passed = Math.max(event.timeStamp - finger.time, 1);
    const speed = finger.scrolls ? (finger.speed + moved / passed) / 2 : 0;
    finger = { id: event.pointerId, y: event.clientY, time: event.timeStamp, speed, scrolls: true };
    scroll(moved, event);
  });
  listen('pointerup', (event) => {
    // A finger that rested before it left doesn't throw.
    if (finger?.id === event.pointerId && event.timeStamp - finger.time < 50) {
      coast(finger.speed, performance.now(), event);
    }
    finger = null;
  });
  listen('pointercancel', () => {
    finger = null;
  });

  return () => {
    end.abort();
    cancelAnimationFrame(coasting);
  };
}

function scrollLines(
  terminal: Terminal,
  screen: Element,
  lines: number,
  at: { clientX: number; clientY: number },
) {
  if (terminal.buffer.active.type === 'normal' && terminal.modes.mouseTrackingMode === 'none') {
    if (lines) terminal.scrollLines(lines);
    return;
  }
  // A full-screen program scrolls by itself: it gets what a mouse wheel would send.
  const { clientX, clientY } = at;
  const step = { clientX, clientY, deltaY: Math.sign(lines), deltaMode: WheelEvent.DOM_DELTA_LINE };
  for (let line = 0; line < Math.abs(lines); line++) {
    screen.dispatchEvent(new WheelEvent('wheel', { ...step, bubbles: true, cancelable: true }));
  }
}

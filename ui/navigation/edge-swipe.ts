import type { Unlisten } from '#contract/listen.ts';
import { nextToClose } from './browser-history.ts';
import { navigation } from './navigation.ts';
import { dragScreens, moveScreen } from './screen-motion.ts';

/** From the left edge, in pixels. */
const edgeWidth = 20;
/** A finger that moves less taps. */
const tapSlop = 6;
/** Milliseconds. A finger that has rested for longer means what lies below it. */
const longestRest = 300;
/** Pixels in a millisecond above which a short swipe closes the screen too. */
const closingSpeed = 0.5;

/** A finger drags a screen away from its left edge. Nothing lies over the edge, so taps reach what stands there. */
export function followEdgeSwipe(upper: HTMLElement): Unlisten {
  const end = new AbortController();
  let gesture = new AbortController();
  let isSwipe = false;

  const follow = (down: PointerEvent) => {
    // A second finger pinches.
    if (!isSwipe) gesture.abort();
    const lower = upper.previousElementSibling;
    const isAtEdge = down.pointerType !== 'mouse' && down.isPrimary && down.clientX < edgeWidth;
    if (!isAtEdge || nextToClose() || !(lower instanceof HTMLElement)) return;

    gesture = new AbortController();
    isSwipe = false;
    const options = { signal: AbortSignal.any([gesture.signal, end.signal]), capture: true };
    let last = { x: 0, time: down.timeStamp };
    let speed = 0;

    const begin = (event: PointerEvent) => {
      const [across, along] = [event.clientX - down.clientX, Math.abs(event.clientY - down.clientY)];
      if (Math.max(Math.abs(across), along) < tapSlop) return;
      if (across <= along || event.timeStamp - down.timeStamp > longestRest) return gesture.abort();
      // What lies below loses the finger, as when the browser scrolls.
      const { pointerId, pointerType, isPrimary } = down;
      const cancel = { pointerId, pointerType, isPrimary, bubbles: true };
      down.target?.dispatchEvent(new PointerEvent('pointercancel', cancel));
      isSwipe = true;
    };
    const drag = (event: PointerEvent) => {
      if (event.pointerId !== down.pointerId) return;
      if (!isSwipe) begin(event);
      if (!isSwipe) return;
      event.stopPropagation();
      const x = Math.max(0, event.clientX - down.clientX);
      speed = (x - last.x) / Math.max(1, event.timeStamp - last.time);
      last = { x, time: event.timeStamp };
      dragScreens(upper, lower, x);
    };
    const release = (event: PointerEvent) => {
      if (event.pointerId !== down.pointerId || !event.isTrusted) return;
      gesture.abort();
      if (!isSwipe) return;
      isSwipe = false;
      const closes = event.type === 'pointerup' && (last.x > upper.offsetWidth / 2 || speed > closingSpeed);
      if (closes) return navigation.back();
      void moveScreen(upper, 'slide', 'front', 'front');
      void moveScreen(lower, 'slide', 'behind', 'behind');
    };
    addEventListener('pointermove', drag, options);
    addEventListener('pointerup', release, options);
    addEventListener('pointercancel', release, options);
  };
  upper.addEventListener('pointerdown', follow, { signal: end.signal });
  // A scroller would take the gesture.
  upper.addEventListener('touchmove', (event) => isSwipe && event.cancelable && event.preventDefault(), {
    signal: end.signal,
    passive: false,
  });
  return () => end.abort();
}

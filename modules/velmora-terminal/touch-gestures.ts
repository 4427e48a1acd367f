import type { Unlisten } from '#contract/listen.ts';

/** What fingers can do with a terminal. */
export interface TouchActions {
  /** A finger touches: whatever still moves stands still. */
  touch(): void;
  drag(at: PointerEvent): void;
  release(at: PointerEvent): void;
  /** A finger rests, and then may move. */
  hold(at: PointerEvent): void;
  dragHeld(at: PointerEvent): void;
  releaseHeld(at: PointerEvent, cancelled: boolean): void;
  /** Two fingers: how much farther apart they are than at the beginning. */
  pinch(factor: number): void;
  releasePinch(): void;
  /** After a second tap, or a third, which has selected as those of a mouse do. */
  selected(at: PointerEvent): void;
}

type Gesture = 'undecided' | 'drag' | 'hold' | 'pinch' | 'over';

/** A finger that moves less than this taps, in CSS pixels. */
const tapSlop = 8;
/** Milliseconds. */
const holdTime = 400;

/** Tells apart what fingers do. A tap stays with the browser, which makes a mouse click of it. */
export function followTouches(element: HTMLElement, actions: TouchActions): Unlisten {
  const end = new AbortController();
  const fingers = new Map<number, PointerEvent>();
  let gesture: Gesture = 'over';
  let began: PointerEvent | undefined;
  let spread = 0;
  let holding: ReturnType<typeof setTimeout> | undefined;
  let isTap = true;

  const begin = (next: Gesture) => {
    clearTimeout(holding);
    gesture = next;
    isTap = false;
    // Lines that are drawn anew below a finger would lose it.
    for (const id of fingers.keys()) element.setPointerCapture(id);
  };
  const finish = (at: PointerEvent, cancelled: boolean) => {
    clearTimeout(holding);
    const finished = gesture;
    gesture = 'over';
    if (finished === 'drag') actions.release(at);
    else if (finished === 'hold') actions.releaseHeld(at, cancelled);
    else if (finished === 'pinch') actions.releasePinch();
  };

  const handlers = {
    pointerdown(event: PointerEvent) {
      actions.touch();
      if (event.isPrimary) fingers.clear();
      else finish(event, true);
      fingers.set(event.pointerId, event);
      if (event.isPrimary) {
        gesture = 'undecided';
        isTap = true;
        began = event;
        holding = setTimeout(() => {
          begin('hold');
          actions.hold(event);
        }, holdTime);
      } else if (fingers.size === 2) {
        begin('pinch');
        spread = distance(fingers);
      }
    },
    pointermove(event: PointerEvent) {
      if (!began || !fingers.has(event.pointerId)) return;
      fingers.set(event.pointerId, event);
      if (gesture === 'undecided') {
        const moved = Math.hypot(event.clientX - began.clientX, event.clientY - began.clientY);
        if (moved < tapSlop) return;
        begin('drag');
        // The text stays below the finger.
        actions.drag(began);
      }
      if (gesture === 'drag') actions.drag(event);
      else if (gesture === 'hold') actions.dragHeld(event);
      else if (gesture === 'pinch') actions.pinch(distance(fingers) / spread);
    },
    pointerup(event: PointerEvent) {
      finish(event, false);
      fingers.delete(event.pointerId);
    },
    pointercancel(event: PointerEvent) {
      finish(event, true);
      fingers.delete(event.pointerId);
    },
    click(event: PointerEvent) {
      if (event.detail > 1) actions.selected(event);
    },
    // The browser's own answer to a finger that rests.
    contextmenu(event: PointerEvent) {
      event.preventDefault();
      event.stopPropagation();
    },
  };
  for (const [type, handle] of Object.entries(handlers)) {
    element.addEventListener(
      type,
      (event) => (event as PointerEvent).pointerType === 'touch' && handle(event as PointerEvent),
      { signal: end.signal, capture: type === 'contextmenu' },
    );
  }
  element.addEventListener(
    'touchend',
    // No click after a gesture.
    (event) => !isTap && event.cancelable && event.preventDefault(),
    { signal: end.signal, passive: false },
  );

  return () => {
    end.abort();
    clearTimeout(holding);
  };
}

function distance(fingers: ReadonlyMap<number, PointerEvent>): number {
  const [first, second] = [...fingers.values()];
  if (!first || !second) return 1;
  return Math.max(1, Math.hypot(first.clientX - second.clientX, first.clientY - second.clientY));
}

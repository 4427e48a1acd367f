import { frontLayer } from './front-layer.ts';
import { isBlind, lastChange, refuse, userLooksUp, userTypesAt } from './steady-input.ts';

/** In pixels: a finger that went farther doesn't tap. */
const tapReach = 12;

/** In milliseconds and pixels: who sees nothing happen taps again there, too slowly for a browser's double tap. */
const patience = 600;
const secondReach = 40;

/** In milliseconds: who taps on at one place without such a pause looks at no question that comes up there. */
const pauseToRead = 1500;

interface Tap {
  control: HTMLElement | null;
  /** What it did then. */
  meaning: string;
  /** Where it began then, and where the finger was. */
  left: number;
  top: number;
  x: number;
  y: number;
  time: number;
}

/**
 * A control may slip away under the finger while its screen or sheet still slides in, or its list is read anew. The browser
 * then gives the click to what has come there instead, so it is led back to the control that was pressed. The second half of
 * a double tap is meant for what was there before the first one. Nor does a slower second tap answer a question that the
 * first one has raised, or press a button that does something else since. And who taps on and on at one place answers no
 * question that comes up there by itself.
 */
export function steadyTaps(): void {
  let pressed: Tap | null = null;
  let last: Tap | null = null;
  /** The newest of those that go on at one place, and what lay in front at the first. */
  let series: { tap: Tap; front: Element | undefined } | null = null;
  let isRefused = false;
  addEventListener(
    'pointerdown',
    (event) => {
      pressed = tapOf(event);
      const { control } = pressed;
      const front = frontLayer();
      const goesOn = series && isNear(series.tap, pressed, pauseToRead);
      series = { tap: pressed, front: goesOn ? series?.front : front };
      const isKey = control?.matches('[data-key]');
      const isButton = control?.matches('button, a, label');
      // A tap beside a question gives it up.
      const isAnswer =
        front?.matches('[data-unasked]') && (isButton || !front.contains(event.target as Node));
      isRefused = isKey
        ? isBlind(event)
        : (last !== null && isHasty(last, pressed)) || Boolean(isAnswer && front !== series.front);
      // Also while it has no connection, and something else covers its text.
      const terminal = isButton ? null : (event.target as Element).closest('[data-connection]');
      if (isRefused) refuse(event);
      else if (terminal) userTypesAt(terminal);
      else if (!isKey) userLooksUp();
    },
    true,
  );
  addEventListener(
    'click',
    (event) => {
      // Keys and scripts click too.
      if (!event.isTrusted || event.detail === 0 || !pressed) return;
      if (isRefused || (last && event.detail > 1 && hasGone(last, pressed))) return refuse(event);
      last = pressed;
      pressed = null;
      if (last.control?.contains(event.target as Node) || !hasSlippedAway(last, event)) return;
      refuse(event);
      last.control?.click();
    },
    true,
  );
  // Where a list has given the pressed row another place, a mouse brings no click at all.
  addEventListener(
    'pointerup',
    (event) => {
      const tap = pressed;
      if (!tap || isRefused || event.pointerType !== 'mouse' || event.button !== 0) return;
      setTimeout(() => {
        if (pressed !== tap || !hasSlippedAway(tap, event)) return;
        last = tap;
        pressed = null;
        tap.control?.click();
      });
    },
    true,
  );
}

function hasSlippedAway({ control, left, top, x, y }: Tap, { clientX, clientY }: MouseEvent): boolean {
  if (!control?.isConnected || control.closest('[inert]')) return false;
  const now = control.getBoundingClientRect();
  const hasMoved = left !== now.left || top !== now.top;
  return hasMoved && Math.hypot(clientX - x, clientY - y) <= tapReach;
}

function tapOf({ target, clientX: x, clientY: y, timeStamp: time }: PointerEvent): Tap {
  const control = controlOf(target);
  const { left, top } = control?.getBoundingClientRect() ?? { left: 0, top: 0 };
  return { control, meaning: meaningOf(control), left, top, x, y, time };
}

const isNear = (last: Tap, { x, y, time }: Tap, pause: number): boolean =>
  time - last.time <= pause && Math.hypot(x - last.x, y - last.y) <= secondReach;

function isHasty(last: Tap, tap: Tap): boolean {
  const { control, meaning } = tap;
  const isAnswer = Boolean(control?.closest('[role=alertdialog]'));
  // Over a slow line the question comes long after the tap.
  const time = isAnswer ? Math.max(last.time, lastChange()) : last.time;
  if (!isNear({ ...last, time }, tap, patience)) return false;
  // A switch is tapped again to take back what the first tap did.
  if (control === last.control) return meaning !== last.meaning && !control?.matches('[role=switch]');
  return isAnswer && hasGone(last, { control });
}

/** To a browser, quick taps on neighbours are a double tap too. */
const hasGone = (last: Tap, { control }: Pick<Tap, 'control'>): boolean =>
  control !== last.control && controlOf(document.elementFromPoint(last.x, last.y)) !== last.control;

const controlOf = (target: EventTarget | null): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>('button, a, label, [tabindex="0"]') : null;

/** The keys on the screen are the same for each terminal. */
const meaningOf = (control: HTMLElement | null): string =>
  `${control?.closest<HTMLElement>('[data-connection]')?.dataset.connection} ${control?.ariaLabel ?? control?.textContent}`;

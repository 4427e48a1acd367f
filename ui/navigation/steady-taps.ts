/** In pixels: a finger that went farther doesn't tap. */
const tapReach = 12;

/** In milliseconds and pixels: who sees nothing happen taps again there, too slowly for a browser's double tap. */
const patience = 600;
const secondReach = 40;

interface Press {
  control: HTMLElement;
  /** Where the control began then, and where the finger was. */
  left: number;
  top: number;
  x: number;
  y: number;
}

/**
 * A control may slip away under the finger while its screen or sheet still slides in, or its list is read anew. The browser
 * then gives the click to what has come there instead, so it is led back to the control that was pressed. The second half of
 * a double tap is meant for what was there before the first one: it does nothing to what has come into sight since. Nor does
 * a slower second tap answer a question that the first one has raised.
 */
export function steadyTaps(): void {
  let press: Press | null = null;
  let last: { control: HTMLElement | null; x: number; y: number; time: number } | null = null;
  /** Whether something else lies now where the press before was. */
  let hasChanged = false;
  let isHastyAnswer = false;
  document.addEventListener(
    'pointerdown',
    ({ target, clientX: x, clientY: y, timeStamp: time }) => {
      const control = controlOf(target);
      if (!control) press = null;
      else {
        const { left, top } = control.getBoundingClientRect();
        press = { control, left, top, x, y };
      }
      // To a browser, quick taps on neighbours are a double tap too.
      hasChanged =
        last !== null &&
        control !== last.control &&
        controlOf(document.elementFromPoint(last.x, last.y)) !== last.control;
      isHastyAnswer =
        last !== null &&
        time - last.time < patience &&
        Math.hypot(x - last.x, y - last.y) <= secondReach &&
        Boolean(control?.closest('[role=alertdialog]'));
      last = { control, x, y, time };
    },
    true,
  );
  document.addEventListener(
    'click',
    (event) => {
      // Keys and scripts click too.
      if (!event.isTrusted || event.detail === 0) return;
      const isSecondHalf = hasChanged && (event.detail > 1 || isHastyAnswer);
      hasChanged = false;
      if (isSecondHalf) {
        event.preventDefault();
        event.stopImmediatePropagation();
        return;
      }
      const pressed = press;
      if (!pressed) return;
      press = null;
      if (pressed.control.contains(event.target as Node) || !hasSlippedAway(pressed, event)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      pressed.control.click();
    },
    true,
  );
  // Where a list has given the pressed row another place, a mouse brings no click at all.
  document.addEventListener(
    'pointerup',
    (event) => {
      const pressed = press;
      if (!pressed || event.pointerType !== 'mouse' || event.button !== 0) return;
      setTimeout(() => {
        if (press !== pressed || !hasSlippedAway(pressed, event)) return;
        press = null;
        pressed.control.click();
      });
    },
    true,
  );
}

function hasSlippedAway({ control, ...pressed }: Press, { clientX, clientY }: MouseEvent): boolean {
  if (!control.isConnected || control.closest('[inert]')) return false;
  const { left, top } = control.getBoundingClientRect();
  const hasMoved = left !== pressed.left || top !== pressed.top;
  return hasMoved && Math.hypot(clientX - pressed.x, clientY - pressed.y) <= tapReach;
}

const controlOf = (target: EventTarget | null): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>('button, a, label, [tabindex="0"]') : null;

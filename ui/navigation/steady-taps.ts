/** In pixels: a finger that went farther doesn't tap. */
const tapReach = 12;

interface Press {
  control: HTMLElement;
  /** Where the control began then, and where the finger was. */
  left: number;
  top: number;
  x: number;
  y: number;
}

/**
 * A control may slip away under the finger while its screen or sheet still slides in. The browser then gives the click to
 * what has come there instead, so it is led back to the control that was pressed. The second half of a double tap is meant
 * for what was there before the first one: it does nothing to what has come into sight since.
 */
export function steadyTaps(): void {
  let press: Press | null = null;
  let last: HTMLElement | null = null;
  /** Whether the press before was on something else. */
  let isElsewhere = false;
  document.addEventListener(
    'pointerdown',
    ({ target, clientX: x, clientY: y }) => {
      const control =
        target instanceof Element ? target.closest<HTMLElement>('button, a, label, [tabindex="0"]') : null;
      if (!control) press = null;
      else {
        const { left, top } = control.getBoundingClientRect();
        press = { control, left, top, x, y };
      }
      isElsewhere = control !== last;
      last = control;
    },
    true,
  );
  document.addEventListener(
    'click',
    (event) => {
      // Keys and scripts click too.
      if (!event.isTrusted || event.detail === 0) return;
      const isSecondHalf = event.detail > 1 && isElsewhere;
      isElsewhere = false;
      if (isSecondHalf) {
        event.preventDefault();
        event.stopImmediatePropagation();
        return;
      }
      const pressed = press;
      if (!pressed) return;
      press = null;
      const { control } = pressed;
      if (control.contains(event.target as Node) || !control.isConnected || control.closest('[inert]'))
        return;
      const { left, top } = control.getBoundingClientRect();
      const hasMoved = left !== pressed.left || top !== pressed.top;
      const isTap = Math.hypot(event.clientX - pressed.x, event.clientY - pressed.y) <= tapReach;
      if (!hasMoved || !isTap) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      control.click();
    },
    true,
  );
}

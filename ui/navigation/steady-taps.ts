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
 * what has come there instead, so it is led back to the control that was pressed.
 */
export function steadyTaps(): void {
  let press: Press | null = null;
  document.addEventListener(
    'pointerdown',
    ({ target, clientX: x, clientY: y }) => {
      const control =
        target instanceof Element && target.closest<HTMLElement>('button, a, label, [tabindex="0"]');
      if (!control) press = null;
      else {
        const { left, top } = control.getBoundingClientRect();
        press = { control, left, top, x, y };
      }
    },
    true,
  );
  document.addEventListener(
    'click',
    (event) => {
      const pressed = press;
      // Keys and scripts click too.
      if (!pressed || !event.isTrusted || event.detail === 0) return;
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

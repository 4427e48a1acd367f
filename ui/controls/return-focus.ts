/** Whether the user moves through the page with keys. Typing into a field says nothing about it. */
let usesKeys = false;

addEventListener(
  'keydown',
  ({ key, target }) => {
    const isTyping = target instanceof Element && target.matches('input, textarea');
    if (!isTyping || ['Tab', 'Escape'].includes(key)) usesKeys = true;
  },
  true,
);
addEventListener(
  'pointerdown',
  () => {
    usesKeys = false;
  },
  true,
);

/**
 * Gives the focus back to where it was. After a field the browser would frame any element that gets it, also for a finger:
 * then the frame waits for the next key.
 */
export function returnFocus(element: HTMLElement): void {
  // The keyboard's place has to be seen, also when it is an action of a row that has been pushed back.
  element.focus({ preventScroll: !usesKeys });
  if (usesKeys) return;
  element.dataset.focusQuiet = '';
  const end = () => {
    delete element.dataset.focusQuiet;
    removeEventListener('keydown', end, true);
    element.removeEventListener('blur', end);
  };
  addEventListener('keydown', end, true);
  element.addEventListener('blur', end);
}

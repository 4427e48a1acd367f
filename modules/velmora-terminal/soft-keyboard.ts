import type { Unlisten } from '#contract/listen.ts';

const backspace = '\x7f';
/** Always stands in the field: in an empty one, the Backspace of some keyboards deletes nothing, and nobody hears of it. */
const padding = ' ';

/** Only an on-screen keyboard hides which key was pressed, and where. */
const isSoftKey = ({ keyCode, code }: KeyboardEvent) => keyCode === 229 && !code;

/** In Firefox, which begins to compose with it. The key that follows would have xterm.js type the accent by itself, too. */
const isDeadKey = ({ key, keyCode }: KeyboardEvent) => key === 'Dead' && !keyCode;

/**
 * Types what on-screen keyboards write into the terminal's text field. They compose whole words and change them later, but
 * a program wants each letter at once: so each change is typed as it comes, after as many Backspaces as it needs.
 * `element` holds the field. Other keyboards are left to xterm.js, but for what an input method writes at the end: xterm.js
 * looks for it a moment later, and whoever types fast would lose it.
 */
export function followSoftKeyboard(
  element: HTMLElement,
  field: HTMLTextAreaElement,
  type: (text: string) => void,
): Unlisten {
  const end = new AbortController();
  const { signal } = end;
  /** Before the first key, the device tells. */
  let isSoft = matchMedia('(pointer: coarse)').matches;
  let isAccent = false;
  /** The last key, or more, went to an input method. */
  let isMethod = false;
  let beforeMethod = '';
  let before = '';
  const forget = () => {
    if (isSoft && !field.readOnly) field.value = padding;
  };

  const listen = <Name extends keyof HTMLElementEventMap>(
    name: Name,
    handle: (event: HTMLElementEventMap[Name]) => void,
  ) => element.addEventListener(name, handle, { signal, capture: true });
  const takeOver = (event: Event) => {
    if (isSoft) event.stopPropagation();
  };

  listen('keydown', (event) => {
    isSoft = isSoftKey(event);
    isMethod = event.keyCode === 229;
    if (!event.isComposing) {
      isAccent = isDeadKey(event);
      beforeMethod = field.value;
    }
    if (!field.value) forget();
    if (isSoft || isAccent) event.stopPropagation();
  });
  listen('keyup', (event) => isSoftKey(event) && event.stopPropagation());
  listen('compositionstart', takeOver);
  listen('compositionupdate', takeOver);
  listen('compositionend', (event) => {
    takeOver(event);
    isMethod = true;
  });
  listen('beforeinput', () => {
    before = field.value;
  });
  // xterm.js then empties the field, also while a text of several lines still comes in.
  listen('blur', () => {
    before = '';
  });
  listen('input', (event) => {
    takeOver(event);
    if (!isSoft) {
      if (!isMethod || !(event instanceof InputEvent) || event.isComposing || !event.data) return;
      event.stopPropagation();
      field.value = beforeMethod;
      type(event.data);
      return;
    }
    const text = correction(before, field.value);
    if (text) type(text);
    // The next line has nothing to do with this one.
    if (text.endsWith('\r') || !field.value) forget();
    // A text of several lines comes with an event for each.
    before = field.value;
  });
  // Other keys of the app change the line too, and the field would not know.
  document.addEventListener('pointerdown', forget, { signal, capture: true });

  return () => end.abort();
}

/** What has to be typed behind one text to make it the other. */
function correction(before: string, after: string): string {
  const [earlier, later] = [[...before], [...after]];
  let same = 0;
  while (same < earlier.length && earlier[same] === later[same]) same++;
  return backspace.repeat(earlier.length - same) + later.slice(same).join('').replaceAll('\n', '\r');
}

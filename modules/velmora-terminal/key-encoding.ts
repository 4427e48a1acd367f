const esc = '\x1b';

export interface KeyModifiers {
  control: boolean;
  alt: boolean;
  shift: boolean;
}

/** Whether a terminal's input is one key, rather than pasted text or the mouse. */
export function isTerminalKey(input: string): boolean {
  return input.length === 1 || cursorOrFunctionKey(input) !== null || editingKey(input) !== null;
}

/** What a key sends while modifiers are held, as xterm does it. `key` is what it sends without them. */
export function encodeTerminalKey(key: string, { control, alt, shift }: KeyModifiers): string {
  if (!control && !alt && !shift) return key;
  if (key === '\t' && shift && !control && !alt) return `${esc}[Z`;
  const modifiers = 1 + (shift ? 1 : 0) + (alt ? 2 : 0) + (control ? 4 : 0);
  const letter = cursorOrFunctionKey(key);
  if (letter) return `${esc}[1;${modifiers}${letter}`;
  const number = editingKey(key);
  if (number) return `${esc}[${number};${modifiers}~`;
  const shifted = shift ? shiftKey(key) : key;
  return (alt ? esc : '') + (control ? controlKey(shifted) : shifted);
}

/** The letter that names an arrow, Home, End or F1 to F4. */
function cursorOrFunctionKey(key: string): string | null {
  return key.startsWith(esc)
    ? (/^(?:\[[ABCDHF]|O[ABCDHFPQRS])$/.exec(key.slice(1))?.[0].at(-1) ?? null)
    : null;
}

/** The number that names Insert, Delete, a page key or F5 to F12. */
function editingKey(key: string): string | null {
  return key.startsWith(esc) ? (/^\[(\d+)~$/.exec(key.slice(1))?.[1] ?? null) : null;
}

const unshifted = "`1234567890-=[]\\;',./";
const shifted = '~!@#$%^&*()_+{}|:"<>?';

/** As on a US keyboard. */
function shiftKey(key: string): string {
  if (key.length !== 1) return key;
  const position = unshifted.indexOf(key);
  return position < 0 ? key.toUpperCase() : shifted.charAt(position);
}

function controlKey(key: string): string {
  if (/^[a-z@[\\\]^_]$/i.test(key)) return String.fromCharCode(key.charCodeAt(0) & 0x1f);
  if (key === ' ' || key === '2') return '\0';
  // "Undo" in shells and editors.
  if (key === '/') return '\x1f';
  return key === '?' ? '\x7f' : key;
}

import { ArrowDown, ArrowLeft, ArrowRight, ArrowUp, Delete } from 'lucide-react';
import type { KeyModifiers } from '#modules/velmora-terminal/key-encoding.ts';
import type { Icon } from '#ui/controls/icon.ts';

export type TerminalKeyItem = {
  /** On the key. */
  face: string | Icon;
  /** For screen readers. */
  accessibilityLabel: string;
} & ({ value: string } | { modifier: keyof KeyModifiers });

const esc = '\x1b';

/** Whatever phone keyboards lack or hide. */
const terminalKeyCatalog = {
  esc: key('Esc', esc, 'Escape'),
  tab: key('Tab', '\t'),
  ctrl: modifier('Ctrl', 'control', 'Control modifier'),
  alt: modifier('Alt', 'alt', 'Alt modifier'),
  shift: modifier('Shift', 'shift', 'Shift modifier'),

  left: key(ArrowLeft, `${esc}[D`, 'Left Arrow'),
  up: key(ArrowUp, `${esc}[A`, 'Up Arrow'),
  down: key(ArrowDown, `${esc}[B`, 'Down Arrow'),
  right: key(ArrowRight, `${esc}[C`, 'Right Arrow'),

  enter: key('Enter', '\r'),
  space: key('Space', ' '),
  backspace: key(Delete, '\x7f', 'Backspace'),
  home: key('Home', `${esc}[H`),
  end: key('End', `${esc}[F`),
  pgUp: key('PgUp', `${esc}[5~`, 'Page Up'),
  pgDn: key('PgDn', `${esc}[6~`, 'Page Down'),
  ins: key('Ins', `${esc}[2~`, 'Insert'),
  del: key('Del', `${esc}[3~`, 'Delete'),

  ...controlKeys('A', 'C', 'D', 'E', 'K', 'L', 'R', 'U', 'W', 'Z'),

  '/': key('/', '/'),
  '-': key('-', '-'),
  '~': key('~', '~'),
  '|': key('|', '|'),
  '\\': key('\\', '\\'),
  $: key('$', '$'),

  F1: key('F1', `${esc}OP`),
  F2: key('F2', `${esc}OQ`),
  F3: key('F3', `${esc}OR`),
  F4: key('F4', `${esc}OS`),
  F5: key('F5', `${esc}[15~`),
  F6: key('F6', `${esc}[17~`),
  F7: key('F7', `${esc}[18~`),
  F8: key('F8', `${esc}[19~`),
  F9: key('F9', `${esc}[20~`),
  F10: key('F10', `${esc}[21~`),
  F11: key('F11', `${esc}[23~`),
  F12: key('F12', `${esc}[24~`),
} satisfies Record<string, TerminalKeyItem>;

const functionKeys = keys('F1', 'F2', 'F3', 'F4', 'F5', 'F6', 'F7', 'F8', 'F9', 'F10', 'F11', 'F12');

/** What every shell needs comes first; what full-screen programs need besides is a swipe away. */
export const stripKeys = [
  ...keys('esc', 'tab', 'ctrl', 'alt', 'shift', 'up', 'down', 'left', 'right', '^C', '/', '-', '~', '|'),
  ...keys('enter', 'space', 'home', 'end', 'pgUp', 'pgDn', 'del'),
  ...functionKeys,
];

export const commonKeys = keys('esc', 'tab', '^C', 'ctrl', 'alt', 'shift');
/** Above the other three, and then those. */
export const arrowKeys = keys('up', 'left', 'down', 'right');

/** Titles are in `tools:terminalKeyboard`. */
export const keySections = [
  { title: 'editing', items: keys('enter', 'backspace', 'home', 'end', 'pgUp', 'pgDn', 'ins', 'del') },
  { title: 'shellControl', items: keys('^A', '^E', '^U', '^K', '^W', '^R', '^D', '^Z', '^L') },
  { title: 'shellSymbols', items: keys('/', '-', '~', '|', '\\', '$') },
  { title: 'functionKeys', items: functionKeys },
] as const;

function keys(...names: (keyof typeof terminalKeyCatalog)[]): TerminalKeyItem[] {
  return names.map((name) => terminalKeyCatalog[name]);
}

function key(face: string | Icon, value: string, accessibilityLabel = String(face)): TerminalKeyItem {
  return { face, value, accessibilityLabel };
}

function modifier(face: string, name: keyof KeyModifiers, accessibilityLabel: string): TerminalKeyItem {
  return { face, modifier: name, accessibilityLabel };
}

function controlKeys<Letter extends string>(...letters: Letter[]) {
  return Object.fromEntries(
    letters.map((letter) => [
      `^${letter}`,
      key(`Ctrl+${letter}`, String.fromCharCode(letter.charCodeAt(0) & 0x1f), `Control ${letter}`),
    ]),
  ) as Record<`^${Letter}`, TerminalKeyItem>;
}

import type { Terminal } from '@xterm/xterm';
import type { DirectionGesture } from '#contract/terminal-view.ts';

export type Direction = NonNullable<DirectionGesture['direction']>;

const letters: Record<Direction, string> = { up: 'A', down: 'B', right: 'C', left: 'D' };

/** What an arrow key sends, in the form that the running program has asked for. */
export const arrowKey = ({ modes }: Terminal, direction: Direction): string =>
  `\x1b${modes.applicationCursorKeysMode ? 'O' : '['}${letters[direction]}`;

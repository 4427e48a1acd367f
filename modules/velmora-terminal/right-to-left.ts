import type { Terminal } from '@xterm/xterm';

/** Hebrew, Arabic and their neighbours. */
const letters = '\\u0590-\\u08ff\\ufb1d-\\ufdff\\ufe70-\\ufefc';
const letter = new RegExp(`[${letters}]`);
const sign = `(?:(?![${letters}])[\\p{P}\\p{N}])`;
/** Lines, and more than one space, part columns. */
const phrases = new RegExp(`[${letters}]+(?:${sign}*(?: ${sign}+)* ?[${letters}]+)*`, 'gu');

export const isRightToLeft = (text: string): boolean => letter.test(text);

/** xterm.js draws letter by letter from left to right. What it takes for one piece, the browser puts in order. */
export function joinRightToLeft(terminal: Terminal): void {
  terminal.registerCharacterJoiner((line) =>
    Array.from(line.matchAll(phrases), ({ 0: phrase, index }) => [index, index + phrase.length]),
  );
}

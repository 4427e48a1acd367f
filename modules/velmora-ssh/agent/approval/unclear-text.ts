const invisible = /(?![\n\t])[\p{Cc}\p{Cf}]|[\u115f\u1160\u3164\uffa0\u2028\u2029\u2800]/u;
const oddBlank = /(?![ \t\n])\s/u;
/** Hebrew, Arabic and their like: what stands around them is shown in another order than it has. */
const turning = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;
const mostBlanks = 40;

/**
 * What in a command could hide from the user what it does, in words for the model that wrote it. Null if the user can
 * read it as it is.
 */
export function findUnclearText(command: string): string | null {
  const character = (invisible.exec(command) ?? oddBlank.exec(command) ?? turning.exec(command))?.[0];
  if (character) return codeOf(character);
  if (/\n[ \t]*\n[ \t]*\n/.test(command)) return 'the empty lines';
  const isSpread = command.replaceAll('\t', ' '.repeat(8)).includes(' '.repeat(mostBlanks + 1));
  return isSpread ? 'the long row of blanks' : null;
}

export const codeOf = (character: string): string =>
  `U+${character.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}`;

const unclear = /(?![ \t\n])[\s\p{Cc}\p{Cf}\u115f\u1160\u3164\uffa0\u2800]/u;

/** A character that shows as nothing, or as a blank that it isn't. The question shows all others as they are. */
export function findUnclearText(command: string): string | null {
  const character = unclear.exec(command)?.[0];
  return character ? codeOf(character) : null;
}

export const codeOf = (character: string): string =>
  `U+${character.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}`;

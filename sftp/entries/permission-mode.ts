/** Three or four digits from 0 to 7. */
export const isOctalMode = (text: string): boolean => /^[0-7]{3,4}$/.test(text);

/**
 * The digits of a mode as a server writes it: "755", "drwxr-xr-x", "ugrwxr-xr-x". Empty for one that can't be read.
 */
export function octalMode(mode: string): string {
  if (isOctalMode(mode)) return mode;
  if (mode.length < 9) return '';
  const letters = mode.slice(-9);
  const prefix = mode.slice(0, -9);
  const special =
    (prefix.includes('u') || /s/i.test(letters.charAt(2)) ? 4 : 0) +
    (prefix.includes('g') || /s/i.test(letters.charAt(5)) ? 2 : 0) +
    (prefix.includes('t') || /t/i.test(letters.charAt(8)) ? 1 : 0);
  const digits = [0, 3, 6].map(
    (start) =>
      (letters[start] === 'r' ? 4 : 0) +
      (letters[start + 1] === 'w' ? 2 : 0) +
      (/[xst]/.test(letters.charAt(start + 2)) ? 1 : 0),
  );
  return `${special || ''}${digits.join('')}`;
}

/** Turns one bit over. `place` is 0 for the owner, 1 for the group, 2 for the others. */
export function toggleBit(mode: string, place: number, bit: number): string {
  const start = mode.length - 3;
  const digits = [...mode.slice(start)].map((digit, index) =>
    index === place ? Number(digit) ^ bit : digit,
  );
  return mode.slice(0, start) + digits.join('');
}

export const hasBit = (mode: string, place: number, bit: number): boolean =>
  isOctalMode(mode) && (Number(mode.at(place - 3)) & bit) !== 0;

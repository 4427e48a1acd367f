/** What a Mac's keyboards for Western languages make with Option, whether their language needs it or not. */
const western = new TextDecoder('macintosh').decode(
  Uint8Array.from({ length: 128 }, (_, code) => 128 + code),
);

/** Of these, what a language is written with and has no other key for, at least on a US keyboard. */
const needed: Record<string, string> = {
  cy: 'âêîôû',
  da: 'åæø',
  de: 'ß',
  fi: 'å',
  fr: 'çæœ',
  ga: 'áéíóú',
  nb: 'åæø',
  nn: 'åæø',
  no: 'åæø',
  pl: 'ó',
  pt: 'ç',
  sv: 'å',
};

/**
 * Whether a Mac's Option key has typed a letter that its user writes with. Otherwise Option is Meta: "ƒ" means M-f, which
 * moves by a word.
 */
export function isWrittenLetter(key: string, languages: readonly string[]): boolean {
  if (!/^\p{Script=Latin}$/u.test(key)) return false;
  const letter = key.toLowerCase();
  return (
    !western.includes(key) || languages.some((language) => needed[language.slice(0, 2)]?.includes(letter))
  );
}

/** A piece of a text that somebody has to judge. */
export interface ExactPart {
  text: string;
  /**
   * `letters`: they are read from right to left, and nothing around them is. `mark`: stands for characters that would
   * show as nothing, as blank space, or on top of others.
   */
  kind: 'plain' | 'letters' | 'mark';
}

/** More than this looks like the end of a line, or of the text. */
const mostBlanks = 31;
const mostEmptyLines = 2;

const emoji = String.raw`\p{Extended_Pictographic}\p{Emoji_Modifier}?\ufe0f?`;

/** Shows as nothing, or as something that isn't it. Blanks of all kinds are `\p{Zs}`. */
const unseen = String.raw`\p{Cc}\p{Cf}\p{Default_Ignorable_Code_Point}\p{Zl}\p{Zp}\p{Co}\p{Cn}\u2800`;

/** For `split`, which gives each of them between the texts around it: what follows would stand out of sight. */
export const longBlanks = new RegExp(`((?:(?!\n)[${unseen}\\p{Zs}]){${mostBlanks + 1},})`, 'u');

const parts = new RegExp(
  [
    // What belongs to an emoji isn't seen either, and hides nothing.
    String.raw`(?<emoji>${emoji}(?:\u200d${emoji})*)`,
    String.raw`(?<lines>\n(?:[^\S\n]*\n){${mostEmptyLines + 1},})`,
    String.raw`(?<blanks>[ \t]{${mostBlanks + 1},})`,
    // One character, however often.
    String.raw`(?<unseen>(?![\n\t]|\r(?:\n|$))[${unseen}]|(?! )\p{Zs})\k<unseen>*`,
    String.raw`(?<heap>\p{M}{4,})`,
    String.raw`(?<letters>(?:(?=[\p{L}\p{M}])[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff\u{10800}-\u{10fff}\u{1e800}-\u{1efff}])+)`,
  ].join('|'),
  'gu',
);

interface SpaceInWords {
  blanks(count: number): string;
  emptyLines(count: number): string;
}

/**
 * Cuts a text so that it can be shown with nothing hidden in it: every character in its place, in the order in which it
 * will be read by a machine.
 */
export function exactParts(text: string, words: SpaceInWords): ExactPart[] {
  const found: ExactPart[] = [];
  let end = 0;
  const addPlain = (until: number) => {
    if (until > end) found.push({ kind: 'plain', text: text.slice(end, until) });
  };
  for (const match of text.matchAll(parts)) {
    const [whole] = match;
    const { emoji, lines, blanks, letters } = match.groups ?? {};
    if (emoji) continue;
    addPlain(match.index);
    end = match.index + whole.length;
    if (letters) found.push({ kind: 'letters', text: whole });
    else if (lines) {
      const mark = { kind: 'mark', text: words.emptyLines(whole.split('\n').length - 2) } as const;
      found.push({ kind: 'plain', text: '\n' }, mark, { kind: 'plain', text: '\n' });
    } else found.push({ kind: 'mark', text: blanks ? words.blanks(whole.length) : nameOf(whole) });
  }
  addPlain(text.length);
  return found;
}

function nameOf(characters: string): string {
  const [first = '', ...others] = characters;
  const code = first.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0');
  return `U+${code}${others.length ? ` × ${others.length + 1}` : ''}`;
}

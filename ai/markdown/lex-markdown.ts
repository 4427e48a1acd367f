import { Hooks, lexer, type Token, Tokenizer } from 'marked';

/** The blocks of a text. One that is built to overwhelm the reader comes back as it is. */
export function lexMarkdown(text: string): Token[] {
  if (text.length > mostRead) return [longCode(text)];
  // Lists and quotes in each other take time that grows with the square of their depth.
  if (/^([ \t]*(>|([-*+]|\d{1,9}[.)])[ \t])){30}|^[ \t]{80,}[-*+\d]/m.test(text)) return plain(text);
  try {
    return lexer(text, { gfm: true, tokenizer: new PatientTokenizer(), hooks });
  } catch {
    return plain(text);
  }
}

/** In characters. `splitMarkdown` gives nothing longer but code: what looks like some may be none to the reader. */
const mostRead = 30_000;

function longCode(text: string): Token {
  const [opening = '', mark, language = ''] = /^\s*(`{3,}|~{3,})(.*)\n/.exec(text) ?? [];
  const code = text.slice(opening.length).trimEnd();
  const lastLine = code.lastIndexOf('\n') + 1;
  const isClosed = mark && code.slice(lastLine).trim().startsWith(mark);
  const lines = isClosed ? code.slice(0, lastLine).trimEnd() : code;
  return { type: 'code', raw: text, text: lines, lang: language.trim() };
}

/** In characters. Reading this much takes about a tenth of a second. */
const mostSearched = 2_000_000;
const mostCells = 20_000;

/** Letters of languages that have no blanks between words, and the signs of these. */
const unparted = String.raw`[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}]`;
const theirSign = String.raw`[\u2014\u2018-\u201d\u2026\u3001-\u303f\uff01-\uff65]`;
const anySign = String.raw`[!-)+-\/:-@[-^\x60{-}]`;
/** Beside two marks only: a single one is mostly a wildcard, as in "删除*-old和*-bak". */
const innerSigns = new RegExp(
  String.raw`${theirSign}(?=\*\*)|${theirSign}(?<=\*\*.)|${anySign}(?=\*{2,}${unparted})|${anySign}(?<=${unparted}\*{2,}.)`,
  'gu',
);
/** Where a sentence goes on behind an address. */
const restOfSentence = new RegExp(`${theirSign}|(?<=[a-z\\d])${unparted}`, 'iu');
/** As a letter a sign beside a mark lets the word begin or end there. */
const hooks = Object.assign(new Hooks(), {
  emStrongMask: (text: string) => text.replace(innerSigns, 'x'),
});

/**
 * Each mark of emphasis or deletion is searched for its end: where thousands have none, that would hold up the page. And in
 * Chinese a word beside a sign can be bold too, and an address end there.
 */
class PatientTokenizer extends Tokenizer {
  private searched = 0;
  private cells = 0;

  /** Short rows are filled up: a few kilobytes can make millions of cells. */
  override table(text: string): ReturnType<Tokenizer['table']> {
    const [, head = '', , rows = ''] = this.rules.block.table.exec(text) ?? [];
    this.cells += head.split('|').length * rows.split('\n').length;
    if (this.cells > mostCells) throw new Error('Too many cells.');
    return super.table(text);
  }

  override emStrong(text: string, masked: string, before = ''): ReturnType<Tokenizer['emStrong']> {
    const run = /^\*+/.exec(text)?.[0].length;
    // A wildcard, as in "/var/*/log" or "*.gz"
    if (run === 1 && (before === '/' || /^.[-_./]/.test(text))) return undefined;
    const isInner = run && text[run] !== 'x' && masked[masked.length - text.length + run] === 'x';
    return this.count(/^[*_]/, text, super.emStrong(text, masked, isInner ? '' : before));
  }

  override url(text: string): ReturnType<Tokenizer['url']> {
    const link = super.url(text);
    const end = link?.raw.search(restOfSentence) ?? -1;
    return end < 0 ? link : super.url(text.slice(0, end));
  }

  override del(...given: Parameters<Tokenizer['del']>): ReturnType<Tokenizer['del']> {
    return this.count(/^~/, given[0], super.del(...given));
  }

  private count<Found>(mark: RegExp, text: string, token: Found): Found {
    if (!token && mark.test(text)) this.searched += text.length;
    if (this.searched > mostSearched) throw new Error('Too many marks without an end.');
    return token;
  }
}

const plain = (text: string): Token[] => [{ type: 'code', raw: text, text, lang: '' }];

const references: Record<string, string> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: '\u00a0',
};

/** Character references stand in texts as they were written; in code they mean themselves. */
export const decodeReferences = (text: string): string =>
  text.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|(\w{2,8}));/gi, (whole, decimal, hex, name) => {
    const code = decimal ? Number(decimal) : hex ? Number.parseInt(hex, 16) : 0;
    if (code > 0 && code <= 0x10_ff_ff) return String.fromCodePoint(code);
    return references[name] ?? whole;
  });

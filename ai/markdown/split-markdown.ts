/** Part of a text that can be read by itself. */
export interface MarkdownPiece {
  text: string;
  /** It goes on with a long table, whose head it repeats. */
  repeatsHead?: true;
}

/** In characters. Shorter texts stay whole. */
const wanted = 3000;
/** Where nothing else divides a text, a piece ends with any line. Longer code is a piece of its own. */
const longest = 12_000;

const fence = /^\s*(`{3,}|~{3,})/;
const listItem = /^([-*+]|\d+[.)])\s/;
/** Blanks may be matched in one way only: a line full of them would else take seconds. */
const tableRule = /^\s*(\|\s*)?:?-+:?\s*(\|\s*:?-+:?\s*)*(\|\s*)?$/;

/**
 * Cuts a long answer into pieces, so that only those in sight are worked on, and only the last one grows while more
 * comes in. Code blocks stay whole.
 */
export function splitMarkdown(text: string): MarkdownPiece[] {
  const pieces: MarkdownPiece[] = [];
  let start = 0;
  let head = '';
  let repeated = '';
  let fenceMark = '';
  let fenceStart = 0;
  let lineBefore = '';

  const cut = (at: number, nextHead = '') => {
    pieces.push({ text: repeated + text.slice(start, at), ...(repeated && { repeatsHead: true }) });
    start = at;
    repeated = nextHead;
  };

  for (let at = 0, end = 0; at < text.length && text.length - start > wanted; at = end) {
    const newline = text.indexOf('\n', at);
    end = newline < 0 ? text.length : newline + 1;
    const line = text.slice(at, end);
    const mark = fence.exec(line)?.[1] ?? '';
    if (fenceMark) {
      if (end - fenceStart > longest && fenceStart > start) cut(fenceStart);
      if (mark.startsWith(fenceMark) && line.trim() === mark) fenceMark = '';
    } else {
      const size = at - start;
      const isAfterBlank = lineBefore.trim() === '' && line.trim() !== '';
      if (isAfterBlank) head = '';
      if (size >= longest) cut(at, head);
      else if (size >= wanted && isAfterBlank && /^\S/.test(line)) cut(at);
      else if (size >= 2 * wanted && listItem.test(line)) cut(at);
      const mayBeRule = !head && line.includes('|') && lineBefore.includes('|');
      if (mayBeRule && tableRule.test(line)) head = lineBefore + line;
      fenceMark = mark;
      fenceStart = at;
      // A line without end.
      while (!mark && end - start > 2 * longest) cut(wordEnd(text, start + longest));
    }
    lineBefore = line;
  }
  cut(text.length);
  return pieces;
}

/** The pieces of a text that has grown since: those before the last one stay the same objects. */
export function splitMore(pieces: readonly MarkdownPiece[], added: string): MarkdownPiece[] {
  const last = pieces.at(-1);
  if (!last) return splitMarkdown(added);
  const [first, ...rest] = splitMarkdown(last.text + added);
  return [...pieces.slice(0, -1), { ...last, text: first?.text ?? '' }, ...rest];
}

function wordEnd(text: string, at: number): number {
  const space = text.lastIndexOf(' ', at);
  return space > at - 200 ? space + 1 : at;
}

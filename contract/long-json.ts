import { endOfText } from './foreign-json.ts';

// A sealed library can have 16 MB, all in one text. JSON.parse and JSON.stringify go through it character by character, and
// hold up all sessions for that time. But it needs no escapes: so it is cut out, and put back as it is.

/** Shorter texts aren't worth the cut. */
const long = 1000;
/** Nobody's text begins like this. */
const mark = `${crypto.randomUUID()} `;

/**
 * Like `JSON.parse`, but lets through in long texts what JSON wants escaped. What a stranger has written has to pass
 * `requireModestJSON` before.
 */
export const parseLongJSON = (json: string): unknown => parsePieces(splitAtLongTexts(json));

/** What `splitAtLongTexts` gives. */
export function parsePieces(pieces: string[]): unknown {
  if (pieces.length === 1) return JSON.parse(pieces[0] as string);
  const short = pieces.map((piece, index) => (index % 2 ? mark + index : piece)).join('');
  return JSON.parse(short, (_, value) =>
    typeof value === 'string' && value.startsWith(mark)
      ? (pieces[Number(value.slice(mark.length))] ?? value)
      : value,
  );
}

/** Like `JSON.stringify`, for a sealed text: it needs no escapes. */
export const sealedTextAsJSON = (text: string): string =>
  text.includes('"') || text.includes('\\') ? JSON.stringify(text) : `"${text}"`;

/** Like `JSON.stringify`, for a record with a sealed text, which comes last. */
export function recordAsJSON<Name extends string>(record: Record<Name, string>, name: Name): string {
  const { [name]: text, ...others } = record;
  const start = JSON.stringify(others).slice(0, -1);
  return `${start}${start === '{' ? '' : ','}"${name}":${sealedTextAsJSON(text)}}`;
}

/** Every second piece is a long text without escapes. Joined they are what was given. */
export function splitAtLongTexts(json: string): string[] {
  const pieces: string[] = [];
  let kept = 0;
  for (let start = json.indexOf('"'); start >= 0; ) {
    const end = endOfText(json, start);
    const text = end - start > long ? json.slice(start + 1, end) : '';
    if (text && !text.includes('\\')) {
      pieces.push(json.slice(kept, start + 1), text);
      kept = end;
    }
    start = json.indexOf('"', end + 1);
  }
  return [...pieces, json.slice(kept)];
}

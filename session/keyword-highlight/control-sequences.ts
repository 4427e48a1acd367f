// biome-ignore-all lint/suspicious/noControlCharactersInRegex: They are what this file is about.

/** What a terminal does not print. */
export interface AnsiToken {
  kind: 'text' | 'control';
  /** Exactly as it was received. */
  raw: string;
  /** The last character of a CSI sequence, and what stands in front of it. */
  csiFinal?: string;
  csiParameters?: string;
}

const anyControl = /[^\t\x20-\x9a\x9c-\uffff]/g;
const sequenceStart = /[\x1b\x9b]/g;
const csiEnd = /[\x18\x1a\x1b@-~]/g;
const commandEnd = /[\x07\x18\x1a\x1b]/g;
const stringEnd = /[\x18\x1a\x1b]/g;
const escapeEnd = /[^ -/]/g;

/** `pending` is a sequence whose end is still to come. */
export function tokenizeAnsi(text: string): { tokens: AnsiToken[]; pending: string } {
  const tokens: AnsiToken[] = [];
  let at = 0;
  while (at < text.length) {
    let start = findControl(text, at, true);
    while (text[start] === '\n' || text[start] === '\r') start = findControl(text, start + 1, true);
    if (start > at) tokens.push({ kind: 'text', raw: text.slice(at, start) });
    if (start === text.length) break;
    const end = endOfControl(text, start);
    if (end < 0) return { tokens, pending: text.slice(start) };
    tokens.push({ kind: 'control', raw: text.slice(start, end), ...readCSI(text, start, end) });
    at = end;
  }
  return { tokens, pending: '' };
}

/** The next control character; `withLineEnds` finds all but tabs, otherwise only those that begin a sequence. */
export const findControl = (text: string, from: number, withLineEnds: boolean): number =>
  find(withLineEnds ? anyControl : sequenceStart, text, from);

/** Where the sequence ends that starts here; -1 when its end is still to come. As in a terminal, a new one ends it. */
export function endOfControl(text: string, start: number): number {
  const first = text[start];
  if (first === '\x9b') return endOfCSI(text, start + 1);
  if (first !== '\x1b') return start + 1;
  const second = text[start + 1];
  if (second === undefined) return -1;
  if (second === '[') return endOfCSI(text, start + 2);
  if (second === ']') return endOfString(text, start + 2, commandEnd);
  if ('PX^_'.includes(second)) return endOfString(text, start + 2, stringEnd);
  // "ESC ( B" names a character set: some characters may stand in front of the last one.
  const last = find(escapeEnd, text, start + 1);
  if (last === text.length) return -1;
  return text.charCodeAt(last) < 0x20 ? last : last + 1;
}

export function readCSI(
  text: string,
  start: number,
  end: number,
): Pick<AnsiToken, 'csiFinal' | 'csiParameters'> {
  const parameters = text[start] === '\x9b' ? start + 1 : text.startsWith('\x1b[', start) ? start + 2 : end;
  const final = text.charCodeAt(end - 1);
  if (parameters >= end || final < 0x40 || final > 0x7e) return {};
  return { csiFinal: text[end - 1] as string, csiParameters: text.slice(parameters, end - 1) };
}

const endOfCSI = (text: string, from: number): number => endBefore(text, find(csiEnd, text, from));

function endOfString(text: string, from: number, ends: RegExp): number {
  const end = find(ends, text, from);
  if (text[end] === '\x1b' && end + 1 === text.length) return -1;
  return text.startsWith('\x1b\\', end) ? end + 2 : endBefore(text, end);
}

/** An escape character belongs to the sequence that it begins. */
const endBefore = (text: string, end: number): number =>
  end === text.length ? -1 : text[end] === '\x1b' ? end : end + 1;

function find(expression: RegExp, text: string, from: number): number {
  expression.lastIndex = from;
  return expression.test(text) ? expression.lastIndex - 1 : text.length;
}

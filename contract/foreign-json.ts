/** Takes some 50 ms to parse. The longest lists that services and servers send have half of it. */
const usualMost = 100_000;

/**
 * For JSON that a server or a service has written. A few megabytes of `{}` would hold up all sessions for seconds, so it
 * may hold only so many values; where a text has a limit of its own, long texts in it do little harm.
 */
export function parseForeignJSON(text: string, mostValues = usualMost): unknown {
  requireModestJSON(text, mostValues);
  return JSON.parse(text);
}

/** For JSON that others parse. What is no JSON passes, or doesn't: it costs the parser nothing. */
export function requireModestJSON(text: string, mostValues = usualMost): void {
  // A value takes a character, and what parts it from the next another one.
  if (text.length <= mostValues) return;
  let values = 0;
  let texts = 0;
  for (let at = nextMark(text, 0); at >= 0; at = nextMark(text, at + 1)) {
    if (text.charCodeAt(at) !== quote) {
      if (++values > mostValues) throw new Error('The answer holds more than fits.');
      continue;
    }
    // Two texts without a sign between them are no JSON, which the parser soon sees.
    if (++texts > values + 1) return;
    at = endOfText(text, at);
  }
}

function nextMark(text: string, from: number): number {
  marks.lastIndex = from;
  return marks.test(text) ? marks.lastIndex - 1 : -1;
}

const marks = /["[{,:]/g;
const quote = 0x22;
const backslash = 0x5c;

/** The quotation mark that ends the text which begins at another one. */
export function endOfText(text: string, start: number): number {
  for (let end = text.indexOf('"', start + 1); end >= 0; end = text.indexOf('"', end + 1)) {
    let before = end - 1;
    while (text.charCodeAt(before) === backslash) before--;
    if ((end - before) % 2) return end;
  }
  return text.length;
}

import { createTurns } from '#platform/turns.ts';

/** Answers keep their order, however long each takes: a later one may hold what has changed since. */
export function createParser(): typeof parseInTurns {
  let last: Promise<unknown> = Promise.resolve();
  return (pieces) => {
    const parsing = last.then(() => parseInTurns(pieces));
    last = parsing.catch(() => {});
    return parsing;
  };
}

/**
 * Reads what `stringifyInTurns` has written: a server may have filled a long list, and whoever types shall not wait for
 * it. Each second line holds some items of a list.
 */
export async function parseInTurns(pieces: Uint8Array[]): Promise<unknown> {
  const letOthersWork = createTurns();
  const lists: unknown[][] = [];
  let outline = '';
  for (const [index, line] of (await readLines(pieces)).entries()) {
    if (index % 2 === 0) outline += line;
    else {
      outline += lists.length;
      lists.push(JSON.parse(`[${line}]`));
    }
    await letOthersWork();
  }
  const value = JSON.parse(outline);
  if (lists.length === 0) return value;
  const whole = (places: number[]) => places.flatMap((place) => lists[place] ?? []);
  if (Array.isArray(value)) return whole(value);
  for (const [name, field] of Object.entries(value)) if (Array.isArray(field)) value[name] = whole(field);
  return value;
}

async function readLines(pieces: Uint8Array[]): Promise<string[]> {
  const letOthersWork = createTurns();
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  const lines: string[] = [];
  let last: string[] = [];
  for (const piece of pieces) {
    const [end = '', ...starts] = decoder.decode(piece, { stream: true }).split('\n');
    last.push(end);
    for (const start of starts) {
      lines.push(last.join(''));
      last = [start];
    }
    await letOthersWork();
  }
  return [...lines, last.join('')];
}

import { createTurns } from '#platform/turns.ts';

/** Items that are read in one go: one by one takes longer. */
const atATime = 100;

/**
 * Reads what `writeInTurns` has written: a server may have filled a long list, and whoever types shall not wait for
 * it. Between a line that ends with "[" and one that begins with "]" stand the items of a list.
 */
export async function parseInTurns(lines: readonly string[]): Promise<unknown> {
  const letOthersWork = createTurns();
  const lists: unknown[][] = [];
  let outline = lines[0] ?? '';
  for (let at = 1; at < lines.length; at += 1) {
    const list: unknown[] = [];
    while (at < lines.length && !lines[at]?.startsWith(']')) {
      const next = lines.slice(at, at + atATime);
      const end = next.findIndex((line) => line.startsWith(']'));
      const items = end < 0 ? next : next.slice(0, end);
      for (const item of JSON.parse(`[${items.join('').slice(0, -1)}]`)) list.push(item);
      at += items.length;
      await letOthersWork();
    }
    outline += lists.length + (lines[at] ?? '');
    lists.push(list);
  }
  const value = JSON.parse(outline);
  if (lists.length === 0) return value;
  const whole = (places: number[]) => places.flatMap((place) => lists[place] ?? []);
  if (Array.isArray(value)) return whole(value);
  for (const [name, field] of Object.entries(value)) if (Array.isArray(field)) value[name] = whole(field);
  return value;
}

export async function readLines(pieces: Uint8Array[]): Promise<string[]> {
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

import { setImmediate as othersTurn } from 'node:timers/promises';
import { createFailure } from '#contract/failure.ts';

/** In milliseconds. A server may answer with any number of lines, and somebody types into another session. */
const longestTurn = 4;

/**
 * `map` for what a server tells: all other sessions have their turns meanwhile. Null is left out. Where `work` can't make
 * sense of it, it may throw anything.
 */
export async function mapInTurns<Item, Result>(
  items: Iterable<Item>,
  work: (item: Item) => Result | null,
): Promise<Result[]> {
  const results: Result[] = [];
  let began = performance.now();
  for (const item of items) {
    try {
      const result = work(item);
      if (result !== null) results.push(result);
    } catch {
      throw createFailure("The server's answer can't be read.");
    }
    if (performance.now() - began < longestTurn) continue;
    await othersTurn();
    began = performance.now();
  }
  return results;
}

/** JSON of a long list, or an object with some. Each item has a line of its own, for `parseInTurns`. */
export async function stringifyInTurns(value: object): Promise<string> {
  if (Array.isArray(value)) return stringifyList(value);
  const fields: string[] = [];
  for (const [name, field] of Object.entries(value)) {
    const text = Array.isArray(field) ? await stringifyList(field) : JSON.stringify(field);
    if (text !== undefined) fields.push(`${JSON.stringify(name)}:${text}`);
  }
  return `{${fields}}`;
}

async function stringifyList(items: unknown[]): Promise<string> {
  const lines = await mapInTurns(items, (item) => JSON.stringify(item) ?? 'null');
  return lines.length > 0 ? `[\n${lines.join(',\n')}\n]` : '[]';
}

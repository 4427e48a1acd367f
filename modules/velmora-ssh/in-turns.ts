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

/** JSON of a long list, or of an object with some. Each item has a line of its own, and a comma, for `parseInTurns`. */
export async function writeInTurns(value: object): Promise<string[]> {
  const lines: string[] = [];
  let line = '';
  const writeList = async (items: unknown[]) => {
    lines.push(`${line}[`);
    await mapInTurns(items, (item) => lines.push(`${JSON.stringify(item) ?? 'null'},`));
    line = ']';
  };
  if (Array.isArray(value)) await writeList(value);
  else {
    for (const [name, field] of Object.entries(value)) {
      if (field === undefined) continue;
      line += `${line ? ',' : '{'}${JSON.stringify(name)}:`;
      if (Array.isArray(field)) await writeList(field);
      else line += JSON.stringify(field);
    }
    line += line ? '}' : '{}';
  }
  lines.push(line);
  return lines;
}

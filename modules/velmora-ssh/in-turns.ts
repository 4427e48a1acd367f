import { setImmediate as othersTurn } from 'node:timers/promises';

/** In milliseconds. A server may answer with any number of lines, and somebody types into another session. */
const longestTurn = 4;

/** `map` for what a server tells: all other sessions have their turns meanwhile. */
export async function mapInTurns<Item, Result>(
  items: Iterable<Item>,
  work: (item: Item) => Result,
): Promise<Result[]> {
  const results: Result[] = [];
  let began = performance.now();
  for (const item of items) {
    results.push(work(item));
    if (performance.now() - began < longestTurn) continue;
    await othersTurn();
    began = performance.now();
  }
  return results;
}

/** `JSON.stringify` for an object of long lists. */
export async function stringifyInTurns(value: object): Promise<string> {
  const fields: string[] = [];
  for (const [name, field] of Object.entries(value)) {
    const text = Array.isArray(field)
      ? `[${await mapInTurns(field, (item) => JSON.stringify(item))}]`
      : JSON.stringify(field);
    if (text !== undefined) fields.push(`${JSON.stringify(name)}:${text}`);
  }
  return `{${fields}}`;
}

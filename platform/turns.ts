/** In milliseconds. Nobody notices that drawing and typing wait for so long. */
const longestTurn = 10;

/** For long work in the page: call what it returns often. From time to time it lets others have their turn. */
export function createTurns(): () => Promise<void> {
  let began = performance.now();
  return async () => {
    if (performance.now() - began < longestTurn) return;
    await new Promise((resolve) => setTimeout(resolve));
    began = performance.now();
  };
}

/** Compared or moved in one go. */
const atATime = 1000;

export async function sortInTurns<Item>(
  items: readonly Item[],
  compare: (one: Item, other: Item) => number,
): Promise<Item[]> {
  const letOthersWork = createTurns();
  let sorted: Item[][] = [];
  for (let start = 0; start < items.length; start += atATime) {
    sorted.push(items.slice(start, start + atATime).sort(compare));
    await letOthersWork();
  }
  while (sorted.length > 1) {
    const longer: Item[][] = [];
    for (let pair = 0; pair < sorted.length; pair += 2)
      longer.push(await merge(sorted[pair] ?? [], sorted[pair + 1] ?? []));
    sorted = longer;
  }
  return sorted[0] ?? [];

  async function merge(one: Item[], other: Item[]): Promise<Item[]> {
    const merged: Item[] = [];
    let [at, atOther] = [0, 0];
    while (at < one.length && atOther < other.length) {
      const isOther = compare(one[at] as Item, other[atOther] as Item) > 0;
      merged.push((isOther ? other[atOther++] : one[at++]) as Item);
      if (merged.length % atATime === 0) await letOthersWork();
    }
    return merged.concat(one.slice(at), other.slice(atOther));
  }
}

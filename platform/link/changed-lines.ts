import type { ChangedLines } from '#contract/link.ts';

/** What somebody has to be told who knows the lines before. */
export function findChangedLines(before: readonly string[], now: readonly string[]): ChangedLines {
  const change: ChangedLines = [];
  let places: Map<string, number> | undefined;
  /** Where the next line most likely stood. */
  let next = 0;
  let from = 0;
  const endRun = () => {
    if (next > from) change.push(from, next - from);
  };
  for (const line of now) {
    if (before[next] !== line) {
      endRun();
      places ??= new Map(before.map((known, place) => [known, place]));
      const place = places.get(line);
      // A new line mostly stands in the place of another.
      if (place === undefined) change.push(line);
      from = place ?? next + 1;
      next = from;
      if (place === undefined) continue;
    }
    next += 1;
  }
  endRun();
  return change;
}

export function changeLines(before: readonly string[], change: ChangedLines): string[] {
  const lines: string[] = [];
  for (let at = 0; at < change.length; at += 1) {
    const part = change[at];
    if (typeof part === 'string') lines.push(part);
    else if (part !== undefined) {
      at += 1;
      // One by one: a long list has more items than a call may have arguments.
      for (const line of before.slice(part, part + Number(change[at]))) lines.push(line);
    }
  }
  return lines;
}

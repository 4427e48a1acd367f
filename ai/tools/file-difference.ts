import { diffLines } from 'diff';

export interface DifferenceLine {
  kind: 'added' | 'removed' | 'same';
  text: string;
}

/** So many of the unchanged lines beside a changed one help to find the place. */
const linesAround = 3;

/** In milliseconds: two texts that have nothing in common could take long. */
const timeout = 500;

/** Every line of both texts, in their order. */
export function fileDifference(before: string, after: string): DifferenceLine[] {
  const changes = diffLines(before, after, { timeout }) ?? [
    { value: before, removed: true, added: false },
    { value: after, added: true, removed: false },
  ];
  return changes.flatMap(({ value, added, removed }) => {
    const kind = added ? 'added' : removed ? 'removed' : 'same';
    // The last line ends, too.
    return value
      .replace(/\n$/, '')
      .split('\n')
      .map((text) => ({ kind, text }) as const);
  });
}

/** The lines that change, with some around them. A number stands for so many unchanged ones. */
export function changedParts(lines: readonly DifferenceLine[]): (DifferenceLine | number)[] {
  const parts: (DifferenceLine | number)[] = [];
  for (let start = 0, end = 0; start < lines.length; start = end) {
    const isSame = lines[start]?.kind === 'same';
    while (end < lines.length && (lines[end]?.kind === 'same') === isSame) end++;
    const first = start === 0 ? 0 : linesAround;
    const last = end === lines.length ? 0 : linesAround;
    const rest = end - start - first - last;
    if (!isSame || rest < 2) parts.push(...lines.slice(start, end));
    else parts.push(...lines.slice(start, start + first), rest, ...lines.slice(end - last, end));
  }
  return parts;
}

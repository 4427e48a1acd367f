import { diffLines } from 'diff';

export interface DifferenceLine {
  kind: 'added' | 'removed' | 'same';
  text: string;
}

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

export interface Row {
  what: string;
  ours: number;
  /** What ours is held against, measured in the same run, or a fixed limit. */
  yardstick: number;
  unit: string;
  /** The least (higher is better) or the greatest (lower is better) ratio of ours to the yardstick. */
  bar: number;
  better: 'higher' | 'lower';
}

export const median = (values: number[]): number => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;

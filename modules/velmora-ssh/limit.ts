/** Runs work, but only so much of it at a time. */
export type Limit = <Value>(work: () => Promise<Value>) => Promise<Value>;

/** Of those that wait, the first one has the next turn, or the last one. */
export function createLimit(most: number, next: 'first' | 'last' = 'first'): Limit {
  const waiting: (() => void)[] = [];
  let running = 0;
  return async (work) => {
    if (running < most) running++;
    else await new Promise<void>((resolve) => waiting.push(resolve));
    try {
      return await work();
    } finally {
      // The place goes straight to the next one.
      const start = next === 'first' ? waiting.shift() : waiting.pop();
      if (start) start();
      else running--;
    }
  };
}

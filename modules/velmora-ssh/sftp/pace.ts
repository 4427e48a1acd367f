/**
 * Decides how much of the transfers of one connection is under way at once: enough to fill the line, however long
 * its round trip, and not so much that a keystroke on the same connection queues behind it for long.
 */
export interface Pace {
  /** A good size for the next block. */
  blockSize(): number;
  /** Resolves when there is room for so many bytes; the caller then says when they are through. */
  enter(bytes: number): Promise<() => void>;
}

/** Milliseconds that any machine now and then takes for itself. */
const usualDelay = 10;
const least = 64 * 1024;
const first = 256 * 1024;
/** Each block costs the local disk a request of its own. */
const largestBlock = 1024 * 1024;
const smallestBlock = 32 * 1024;
/** Way and server may have changed: a longer round trip isn't always a queue. */
const timeToLookAgain = 10_000;

export function createPace(most: number): Pace {
  const waiting: (() => void)[] = [];
  let budget = first;
  let underWay = 0;
  let quickest = Number.POSITIVE_INFINITY;
  let lookedAt = performance.now();

  function learn(bytes: number, started: number): void {
    const now = performance.now();
    if (now - lookedAt > timeToLookAgain) {
      lookedAt = now;
      quickest = Number.POSITIVE_INFINITY;
      budget = first;
      return;
    }
    quickest = Math.min(quickest, now - started);
    const isQueueing = now - started > 2 * quickest + usualDelay;
    budget = Math.min(most, Math.max(least, budget + (isQueueing ? -bytes / 2 : bytes)));
  }

  return {
    blockSize: () => Math.min(largestBlock, Math.max(smallestBlock, Math.floor(budget / 8))),
    async enter(bytes) {
      while (underWay > 0 && underWay + bytes > budget) {
        await new Promise<void>((resolve) => waiting.push(resolve));
      }
      underWay += bytes;
      const started = performance.now();
      return () => {
        underWay -= bytes;
        learn(bytes, started);
        for (const proceed of waiting.splice(0)) proceed();
      };
    },
  };
}

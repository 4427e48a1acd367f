/**
 * Decides how much of the transfers of one connection is under way at once: enough to fill the line, however long
 * its round trip, and not so much that a keystroke on the same connection queues behind it.
 */
export interface Pace {
  /** A good size for the next block. */
  blockSize(): number;
  /** Resolves when there is room for so many bytes; the caller then says when they are through. */
  enter(bytes: number): Promise<() => void>;
}

/** So little that hardly a line queues it: what it takes is the way's own time. */
const least = 64 * 1024;
/** Each block costs the local disk a request of its own. */
const largestBlock = 1024 * 1024;
const smallestBlock = 32 * 1024;

/** Milliseconds that a quick block may take longer without a queue being the reason. */
const usualDelay = 2;
/** The way may have changed: a longer round trip isn't always a queue. */
const timeToLookAgain = 10_000;

/** As long after a keystroke, the next one is expected. */
const timeToType = 1000;
/** What may be under way meanwhile, for each millisecond that the way takes. More is a little faster, and echoes late. */
const leastWhileTyping = 256 * 1024;

let typedAt = Number.NEGATIVE_INFINITY;

/** For a moment, all transfers leave room: whatever connection they use, this machine has to read them too. */
export function makeRoomForTyping(): void {
  typedAt = performance.now();
}

export function createPace(most: number): Pace {
  const waiting: (() => void)[] = [];
  let budget = least;
  let growth = 2;
  let underWay = 0;
  let quickest = Number.POSITIVE_INFINITY;
  let lookedAt = performance.now();
  let round = { bytes: 0, quickest: Number.POSITIVE_INFINITY };

  function learn(bytes: number, started: number): void {
    const now = performance.now();
    const time = now - started;
    if (started < lookedAt) return;
    quickest = Math.min(quickest, time);
    round.bytes += bytes;
    round.quickest = Math.min(round.quickest, time);
    if (round.bytes < budget) return;
    // Single blocks are late for many reasons. When all of them are, they queue.
    const isQueueing = round.quickest > 1.5 * quickest + usualDelay;
    if (isQueueing) growth = 1.25;
    budget = Math.min(most, Math.max(least, budget * (isQueueing ? 0.75 : growth)));
    round = { bytes: 0, quickest: Number.POSITIVE_INFINITY };
    if (now - lookedAt < timeToLookAgain) return;
    // Blocks that are under way now still tell of the queue before.
    lookedAt = now;
    quickest = Number.POSITIVE_INFINITY;
    budget = least;
    growth = 2;
  }

  function room(): number {
    if (performance.now() - typedAt > timeToType) return budget;
    return Math.min(budget, leastWhileTyping * Math.max(1, quickest));
  }

  return {
    blockSize: () => Math.min(largestBlock, Math.max(smallestBlock, Math.floor(room() / 8))),
    async enter(bytes) {
      while (underWay > 0 && underWay + bytes > room()) {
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

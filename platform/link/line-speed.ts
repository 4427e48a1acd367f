// Congestion control by delay.

/** In milliseconds. For so long, what is to go first may wait behind what has left. */
const longestQueue = 20;

const limits = { least: 8192, first: 32_768, most: 2_097_152 };

/** In milliseconds. */
const localTrip = 5;

/** When a piece left, and what the line had carried by then. */
export interface Departure {
  at: number;
  carried: number;
  /** No more could leave with it. */
  isFull: boolean;
}

/**
 * Finds out how much may be on its way: as much as the line carries in a round trip without a queue, and in `longestQueue`
 * more. So no line is ever idle, and none has a long queue.
 */
export class LineSpeed {
  /** In bytes. */
  limit = limits.first;
  private shortestTrip = Number.POSITIVE_INFINITY;
  private carried = 0;

  /** Long messages are cut into pieces of this size, in bytes. */
  get pieceSize(): number {
    return Math.min(this.limit >> 2, 65_536);
  }

  /** It leads to another machine, and carries less than can be packed in the same time. */
  get isSlow(): boolean {
    return this.shortestTrip > localTrip;
  }

  leave(underway: number): Departure {
    return {
      at: performance.now(),
      carried: this.carried,
      isFull: underway + this.pieceSize > this.limit,
    };
  }

  /** The last one of what was confirmed tells the time. `held`: for how long its confirmation was held back. */
  arrived(size: number, last: Departure, held: number): void {
    this.carried += size;
    const trip = Math.max(performance.now() - last.at - held, 0.1);
    // With so little on its way, a long trip is the line's own. But what comes back may have stood in a queue, too.
    const longer = this.limit === limits.least ? 1 : 0;
    this.shortestTrip = Math.min(this.shortestTrip + longer, trip);
    if (!last.isFull) return;
    const speed = (this.carried - last.carried) / trip;
    const fitting =
      trip < this.shortestTrip + longestQueue / 2
        ? this.limit + size
        : // One late answer may have another reason.
          Math.max(speed * (this.shortestTrip + longestQueue), this.limit * 0.9);
    this.limit = Math.round(Math.min(Math.max(fitting, limits.least), limits.most));
  }
}

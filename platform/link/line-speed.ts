/** In milliseconds. For so long, what is to go first may wait behind what has left. */
const longestQueue = 50;

const limits = { least: 8192, first: 32_768, slow: 262_144, most: 2_097_152 };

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
    return Math.min(this.limit >> 2, 16_384);
  }

  /** Packing takes less time than it saves. */
  get isSlow(): boolean {
    return this.limit < limits.slow;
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
    // With so little on its way there is no queue: it is the line that has become longer.
    const isNew = this.limit === limits.least;
    this.shortestTrip = isNew ? trip : Math.min(this.shortestTrip, trip);
    const found = ((this.carried - last.carried) / trip) * (this.shortestTrip + longestQueue);
    if (last.isFull || found > this.limit)
      this.limit = Math.round(Math.min(Math.max(found, limits.least), limits.most));
  }
}

import { setTimeout as wait } from 'node:timers/promises';

/** A request to a model service that failed. The message begins with what the app can explain. */
export class ModelError extends Error {
  /** Another try may help. */
  readonly passes: boolean;
  readonly status: number | undefined;
  readonly retryAfterMs: number | undefined;

  constructor(message: string, passes: boolean, status?: number, retryAfterMs?: number) {
    super(message);
    this.passes = passes;
    this.status = status;
    this.retryAfterMs = retryAfterMs;
  }
}

const longestPause = 60_000;

/** Tries again after failures that pass, with growing pauses. `begins` is told before each further try. */
export async function withRetries<Value>(
  most: number,
  signal: AbortSignal,
  begins: (attempt: number) => void,
  work: () => Promise<Value>,
): Promise<Value> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await work();
    } catch (error) {
      signal.throwIfAborted();
      if (attempt > most || !(error instanceof ModelError && error.passes)) throw error;
      begins(attempt);
      const pause = 500 * 2 ** attempt * (0.75 + Math.random() / 2);
      await wait(Math.min(error.retryAfterMs ?? pause, longestPause), undefined, { signal });
    }
  }
}

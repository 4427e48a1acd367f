import type { SSHAddress } from '#contract/ssh/connection.ts';
import { plainFailure } from './connect-failure.ts';

/** A time-out that stands still while the user has something to do. */
export interface Deadline {
  /** Aborts with the failure to report. */
  readonly signal: AbortSignal;
  pauseDuring<Value>(work: Promise<Value>): Promise<Value>;
  extend(milliseconds: number): void;
  stop(): void;
}

export function startDeadline({ host, port }: Pick<SSHAddress, 'host' | 'port'>, seconds: number): Deadline {
  const controller = new AbortController();
  let left = seconds * 1000;
  let since = 0;
  let pauses = 0;
  let timer: NodeJS.Timeout | undefined;

  const run = () => {
    since = performance.now();
    timer = setTimeout(() => {
      controller.abort(
        plainFailure(`connect ETIMEDOUT ${host}:${port} (${seconds} s)`, { code: 'ETIMEDOUT' }),
      );
    }, left);
  };
  const halt = () => {
    clearTimeout(timer);
    left -= performance.now() - since;
  };

  run();
  return {
    signal: controller.signal,
    async pauseDuring(work) {
      if (pauses++ === 0) halt();
      try {
        return await work;
      } finally {
        if (--pauses === 0) run();
      }
    },
    extend(milliseconds) {
      if (pauses === 0) halt();
      left += milliseconds;
      if (pauses === 0) run();
    },
    stop() {
      // Counts as one more pause, so that a late end of another doesn't start the clock again.
      if (pauses++ === 0) clearTimeout(timer);
    },
  };
}

/** The work's result, or the reason of the abort if that comes first. */
export async function unlessAborted<Value>(signal: AbortSignal, work: Promise<Value>): Promise<Value> {
  const { promise, reject } = Promise.withResolvers<never>();
  const abandon = () => reject(signal.reason);
  signal.addEventListener('abort', abandon);
  if (signal.aborted) abandon();
  try {
    return await Promise.race([work, promise]);
  } finally {
    signal.removeEventListener('abort', abandon);
  }
}

import { setTimeout as wait } from 'node:timers/promises';

const longestMessage = 1000;

/** A request to a model service that failed. The message begins with what the app can explain. */
export class ModelError extends Error {
  /** Another try may help. */
  readonly passes: boolean;
  /** The conversation has outgrown the model. */
  readonly isTooLong: boolean;
  readonly status: number | undefined;
  readonly retryAfterMs: number | undefined;

  constructor(message: string, passes: boolean, status?: number, retryAfterMs?: number) {
    // The page shows it, and the conversation keeps it.
    super(message.slice(0, longestMessage));
    this.isTooLong = status === 413 || tellsTooLong(message);
    this.passes = passes && !this.isTooLong;
    this.status = status;
    this.retryAfterMs = retryAfterMs;
  }
}

/** To the model's service: the user's server has no part in it. */
export const connectionLost = () =>
  new ModelError('The connection to the model service was lost (network error).', true);

/** Each service says it in its own way, and under any status. */
const tooLong = new RegExp(
  [
    'context.(length|window|size|limit)',
    '(prompt|input|messages?|conversation) .{0,40}too (long|large)|too many (input |prompt )?tokens',
    'maximum (prompt|input)|maximum (?!allowed number of output).{0,40} tokens',
    'exceeds? .{0,40}(length|tokens?)|input length|reduce the length',
    'request (entity |is )?too large',
  ].join('|'),
  'i',
);

/** So many tokens in a minute are another thing. */
const tooFast = /rate limit|quota/i;

function tellsTooLong(message: string): boolean {
  // Megabytes of it would hold up all sessions.
  const start = message.slice(0, longestMessage);
  return tooLong.test(start) && !tooFast.test(start);
}

/** In the words of the service, with its code where they don't tell enough. */
export function reasonIn(failure: unknown): string {
  if (typeof failure === 'string') return failure;
  const { message, code } = failure as { message?: unknown; code?: unknown };
  const words = typeof message === 'string' ? message : message ? JSON.stringify(message) : '';
  const name = typeof code === 'string' ? code : '';
  return tellsTooLong(name) && !tellsTooLong(words) ? `${words} (${name})`.trim() : words || name;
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

import { Worker } from 'node:worker_threads';
import { limitWork } from './limit-work.ts';

export interface WorkLimits {
  /** Of the processor. */
  timeMs: number;
  /** Of its objects and texts. Buffers don't count: the work itself has to limit them. */
  memoryMb: number;
  signal?: AbortSignal;
}

const workers = new Set<Worker>();

/** Some work only ends once it is done, such as the rounds of a key. Until then the process can't end by itself. */
export const endWorkBeside = (): Promise<unknown> =>
  Promise.all([...workers].map((worker) => worker.terminate()));

/**
 * Has a file work on `input` in a thread of its own, and resolves to the message that it posts. For what a stranger has
 * written and takes any time and memory to read: it ends when it takes more than it is given.
 */
export async function workBeside<Answer>(
  file: URL,
  input: unknown,
  { timeMs, memoryMb, signal }: WorkLimits,
): Promise<Answer> {
  signal?.throwIfAborted();
  const worker = new Worker(file, {
    workerData: input,
    resourceLimits: { maxOldGenerationSizeMb: memoryMb, maxYoungGenerationSizeMb: 32 },
  });
  workers.add(worker);
  worker.once('exit', () => workers.delete(worker));
  const { promise, resolve, reject } = Promise.withResolvers<Answer>();
  const giveUp = () => reject(signal?.aborted ? signal.reason : new Error('It takes too long to read.'));
  const stopLimit = limitWork(worker, timeMs, giveUp);
  signal?.addEventListener('abort', giveUp);
  worker.once('message', resolve).once('error', reject).once('exit', giveUp);
  try {
    return await promise;
  } finally {
    stopLimit();
    signal?.removeEventListener('abort', giveUp);
    worker.terminate();
  }
}

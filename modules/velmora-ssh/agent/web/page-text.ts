import { Worker } from 'node:worker_threads';
import { ToolFailure } from '#modules/velmora-ssh/agent/tools/tool.ts';

const timeMs = 5_000;

/** The text of an HTML page. Reading one can take any time and memory, so it has a thread of its own, and limits. */
export async function pageText(html: string, signal: AbortSignal): Promise<string> {
  const worker = new Worker(new URL('./page-text-worker.ts', import.meta.url), {
    workerData: html,
    resourceLimits: { maxOldGenerationSizeMb: 256, maxYoungGenerationSizeMb: 32 },
  });
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const giveUp = () =>
    reject(signal.aborted ? signal.reason : new ToolFailure('The page is too large to be read.'));
  const timer = setTimeout(giveUp, timeMs);
  signal.addEventListener('abort', giveUp);
  worker.once('message', resolve).once('error', giveUp).once('exit', giveUp);
  try {
    return await promise;
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', giveUp);
    worker.terminate();
  }
}

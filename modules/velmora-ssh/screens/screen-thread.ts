import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { ScreenText } from './draw-screen.ts';

/** In milliseconds. What takes longer was made to. */
const longestDrawing = 5000;
/** After so long without work the thread ends, and gives its memory back. */
const longestRest = 10_000;

let worker: Worker | null = null;
let rest: NodeJS.Timeout | undefined;
let last: Promise<unknown> = Promise.resolve();

/** Runs `drawScreen` in a thread of its own, one call after the other: no output of a server holds up the host. */
export function drawInThread(texts: ScreenText[], scrollback: number): Promise<ScreenText> {
  const drawn = last.then(() => ask({ texts, scrollback }));
  last = drawn.catch(() => {});
  return drawn;
}

async function ask(work: { texts: ScreenText[]; scrollback: number }): Promise<ScreenText> {
  clearTimeout(rest);
  worker ??= new Worker(new URL('./screen-worker.ts', import.meta.url));
  worker.unref();
  worker.postMessage(work);
  try {
    const [drawn] = await once(worker, 'message', { signal: AbortSignal.timeout(longestDrawing) });
    return drawn;
  } catch (error) {
    stop();
    throw error;
  } finally {
    rest = setTimeout(stop, longestRest).unref();
  }
}

function stop(): void {
  worker?.removeAllListeners();
  // It may still fail while it ends.
  worker?.on('error', () => {});
  void worker?.terminate();
  worker = null;
}

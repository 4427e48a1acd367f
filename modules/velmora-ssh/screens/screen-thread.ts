import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { createLimit } from '#modules/velmora-ssh/limit.ts';
import { limitWork } from '#modules/velmora-ssh/limit-work.ts';
import type { ScreenText } from './draw-screen.ts';

/** In milliseconds of the processor. What takes longer was made to. */
const longestDrawing = 5000;
/** After so long without work a thread ends, and gives its memory back. */
const longestRest = 10_000;
/** One is enough, unless a server keeps it busy. */
const mostThreads = 4;

interface Thread {
  worker: Worker;
  rest?: NodeJS.Timeout;
}

const resting: Thread[] = [];
const inTurn = createLimit(mostThreads);

/** Runs `drawScreen` in a thread of its own: no output of a server holds up the host, nor for long another screen. */
export const drawInThread = (texts: ScreenText[], scrollback: number): Promise<ScreenText> =>
  inTurn(() => draw(texts, scrollback));

async function draw(texts: ScreenText[], scrollback: number): Promise<ScreenText> {
  const thread = resting.pop() ?? start();
  clearTimeout(thread.rest);
  const tooLong = new AbortController();
  const stopLimit = limitWork(thread.worker, longestDrawing, () => tooLong.abort());
  try {
    thread.worker.postMessage({ texts, scrollback });
    const [drawn] = await once(thread.worker, 'message', { signal: tooLong.signal });
    resting.push(thread);
    thread.rest = setTimeout(() => stop(thread), longestRest).unref();
    return drawn;
  } catch (error) {
    stop(thread);
    throw error;
  } finally {
    stopLimit();
  }
}

function start(): Thread {
  const worker = new Worker(new URL('./screen-worker.ts', import.meta.url));
  worker.unref();
  // It may still fail while it rests or ends.
  worker.on('error', () => {});
  return { worker };
}

function stop(thread: Thread): void {
  if (resting.includes(thread)) resting.splice(resting.indexOf(thread), 1);
  void thread.worker.terminate();
}

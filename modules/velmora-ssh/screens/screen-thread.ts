import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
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
const waiting: (() => void)[] = [];
let busy = 0;

/** Runs `drawScreen` in a thread of its own: no output of a server holds up the host, nor for long another screen. */
export async function drawInThread(texts: ScreenText[], scrollback: number): Promise<ScreenText> {
  // Who waits takes over the place of the one that is done.
  if (busy < mostThreads) busy++;
  else await new Promise<void>((resolve) => waiting.push(resolve));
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
    const next = waiting.shift();
    if (next) next();
    else busy--;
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

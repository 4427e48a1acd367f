import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { createLimit } from '#modules/velmora-ssh/limit.ts';
import { limitWork } from '#modules/velmora-ssh/limit-work.ts';
import type { DrawnScreen, ScreenText } from './draw-screen.ts';

/** In milliseconds of the processor. What takes longer was made to. */
const longestDrawing = 5000;
/** Who takes so long is overtaken. */
const longestTurn = 2500;
/** After so long without work a thread ends, and gives its memory back. */
const longestRest = 10_000;
/** One is enough, unless a server keeps it busy. */
const mostThreads = 4;
/** What stays of a text of this length would be kept beside the next one: tens of megabytes. */
const longText = 1_000_000;

interface Thread {
  worker: Worker;
  rest?: NodeJS.Timeout;
}

const resting: Thread[] = [];
const together = createLimit(mostThreads);
const inTurn = createLimit(1);

/**
 * Runs `drawScreen` in a thread of its own: no output of a server holds up the host, nor for long another screen. One
 * after another, since a full terminal may take a hundred megabytes.
 */
export const drawInThread = (texts: ScreenText[], scrollback: number): Promise<DrawnScreen> =>
  together(async () => {
    const drawn = Promise.withResolvers<DrawnScreen>();
    await inTurn(
      () =>
        new Promise<void>((done) =>
          draw(texts, scrollback, done).finally(done).then(drawn.resolve, drawn.reject),
        ),
    );
    return drawn.promise;
  });

async function draw(texts: ScreenText[], scrollback: number, overtake: () => void): Promise<DrawnScreen> {
  const thread = resting.pop() ?? start();
  clearTimeout(thread.rest);
  const tooLong = new AbortController();
  const stopLimit = limitWork(thread.worker, longestDrawing, () => tooLong.abort());
  const stopTurn = limitWork(thread.worker, longestTurn, overtake);
  try {
    thread.worker.postMessage({ texts, scrollback });
    const [drawn] = await once(thread.worker, 'message', { signal: tooLong.signal });
    if (drawn.text.length > longText) stop(thread);
    else rest(thread);
    return drawn;
  } catch (error) {
    stop(thread);
    throw error;
  } finally {
    stopLimit();
    stopTurn();
  }
}

function start(): Thread {
  const worker = new Worker(new URL('./screen-worker.ts', import.meta.url), {
    // Else the lines of a full terminal leave a hundred megabytes of garbage before it is cleared away.
    resourceLimits: { maxYoungGenerationSizeMb: 8 },
  });
  worker.unref();
  // It may still fail while it rests or ends.
  worker.on('error', () => {});
  return { worker };
}

function rest(thread: Thread): void {
  resting.push(thread);
  thread.rest = setTimeout(() => stop(thread), longestRest).unref();
}

function stop(thread: Thread): void {
  if (resting.includes(thread)) resting.splice(resting.indexOf(thread), 1);
  void thread.worker.terminate();
}

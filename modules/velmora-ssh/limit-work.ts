import type { Worker } from 'node:worker_threads';

/** In milliseconds. */
const lookEvery = 100;

/**
 * Calls `giveUp` once a thread has worked for so long, and the result ends the watch. What counts is the processor's
 * time: by the clock, a busy machine would end what has hardly begun.
 */
export function limitWork(worker: Worker, timeMs: number, giveUp: () => void): () => void {
  const before = worker.cpuUsage().catch(() => undefined);
  let told = 0;
  let besideThen = workedBeside();
  const timer = setInterval(async () => {
    // Within a long native call it can't tell. Then it has worked no more than all threads together.
    if (told + workedBeside() - besideThen > timeMs) giveUp();
    const usage = await worker.cpuUsage(await before).catch(() => null);
    if (!usage) return;
    told = milliseconds(usage);
    besideThen = workedBeside();
  }, lookEvery);
  return () => clearInterval(timer);
}

/** By all threads but this one. */
const workedBeside = () => milliseconds(process.cpuUsage()) - milliseconds(process.threadCpuUsage());

const milliseconds = ({ user, system }: NodeJS.CpuUsage) => (user + system) / 1000;

// node bench/fuzz.ts [MINUTES] [SEED]: the engine among servers that break the rules. It must live, and need no more
// memory in the end than after the first minute.

import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { Worker } from 'node:worker_threads';
import { fuzzEngine } from '#lab/fuzz/fuzz-engine.ts';

const minutes = Number(process.argv[2] ?? 1);
/**
 * Every round prints its seed, so a bad one can be run again by giving it as the second argument.
 */
const firstSeed = Number(process.argv[3] ?? Date.now() % 1_000_000);
for (const level of ['log', 'info', 'warn', 'error'] as const) {
  if (level !== 'log' && level !== 'error') console[level] = () => {};
}
/**
 * Shared with the watchdog's thread. The count rises every 100 ms and stands still while this
 * thread is blocked.
 */
const beats = new Int32Array(new SharedArrayBuffer(4));
new Worker(new URL(import.meta.resolve('#lab/fuzz/watchdog.ts')), { workerData: { beats } });
setInterval(() => Atomics.add(beats, 0, 1), 100);
setFlagsFromString('--expose-gc');
/**
 * The flag comes too late for the global object in use, but a context made after it has gc.
 */
const collectGarbage: () => void = runInNewContext('gc');

/**
 * Six rounds of ten seconds make a minute: 2.5 gives 15 rounds, and 0 still gives one.
 */
const rounds = Math.max(1, Math.round(minutes * 6));
for (let seed = firstSeed; seed < firstSeed + rounds; seed++) {
  const { connects, sessions, uncaught, longestPause } = await fuzzEngine({ seed, milliseconds: 10_000 });
  collectGarbage();
  const { heapUsed, rss, arrayBuffers } = process.memoryUsage();
  const megabytes = [heapUsed, arrayBuffers, rss].map((bytes) => Math.round(bytes / 1e6)).join(' / ');
  const pause = Math.round(longestPause);
  console.log(
    `seed ${seed}: ${connects} connects, ${sessions} sessions, longest pause ${pause} ms, ${megabytes} MB (heap, buffers, all)`,
  );
  for (const { stack } of uncaught.slice(0, 5)) console.log(`  not caught: ${stack}`);
}
// The interval above would otherwise keep the process alive.
process.exit();

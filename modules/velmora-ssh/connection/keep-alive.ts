import type { Client } from 'ssh2';
import { onReceived, ping } from './ssh2-internals.ts';

const interval = 5000;
/** What has waited for an answer so long is told without one. */
const noticeable = 1000;
/** Silent for so many intervals, the server is gone. */
const limit = 3;

/** Asks the server for a sign of life every few seconds and reports how long it took or has taken so far, in milliseconds. */
export function keepAlive(
  client: Client,
  onLatency: (milliseconds: number) => void,
  onDead: () => void,
): () => void {
  let missed = 0;
  let waiting = false;
  let late: NodeJS.Timeout | undefined;
  // An answer may queue behind much else: anything that arrives is a sign of life.
  onReceived(client, () => {
    missed = 0;
  });
  const ask = async () => {
    if (waiting) {
      // Counted in intervals, not by the clock: a laptop that slept must not find all its sessions dead.
      if (++missed >= limit) {
        stop();
        onDead();
      }
      return;
    }
    waiting = true;
    const sent = performance.now();
    late = setInterval(() => onLatency(performance.now() - sent), noticeable);
    await ping(client);
    clearInterval(late);
    waiting = false;
    missed = 0;
    if (!stopped) onLatency(performance.now() - sent);
  };
  let stopped = false;
  const stop = () => {
    stopped = true;
    clearInterval(timer);
    clearInterval(late);
  };
  const timer = setInterval(ask, interval);
  ask();
  return stop;
}

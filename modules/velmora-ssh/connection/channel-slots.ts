import { setTimeout as pause } from 'node:timers/promises';
import type { ClientChannel } from 'ssh2';
import { namedFailure } from '#contract/failure.ts';

/** OpenSSH allows ten sessions on a connection; two stay free for what the server itself counts. */
const usualLimit = 8;
/** For so long a server may still count a channel that has closed. */
const closingMs = 1000;
/** In milliseconds, between two looks for a channel that rests. */
const timeToAsk = 100;

/** Keeps the open channels of a connection within what its server allows; who comes later waits for a free one (semaphore). */
export interface ChannelSlots {
  /** Who doesn't wait fails at once when none is free. */
  use(open: () => Promise<ClientChannel>, waits?: boolean): Promise<ClientChannel>;
  /** Called again and again while somebody waits: who has a channel that rests closes it. */
  onShortage(listener: () => void): () => void;
  /** One of the open channels stays until the returned function is called. Nobody waits where all of them do. */
  hold(): () => void;
}

/** The server's own answer, with its words in the message. */
export const isRefusedChannel = (error: unknown): error is Error =>
  error instanceof Error && 'reason' in error;

export function createChannelSlots(patience = 10_000): ChannelSlots {
  const waiting = new Set<() => void>();
  const listeners = new Set<() => void>();
  let limit = usualLimit;
  let used = 0;
  let held = 0;
  let closedAt = Number.NEGATIVE_INFINITY;

  const release = () => {
    used--;
    const [next] = waiting;
    next?.();
  };

  function freeSlot(): Promise<void> {
    return new Promise((resolve, reject) => {
      const settle = (finish: () => void) => () => {
        clearTimeout(timer);
        clearInterval(asking);
        waiting.delete(go);
        finish();
      };
      const go = settle(resolve);
      const giveUp = settle(() => reject(noneFree()));
      const timer = setTimeout(giveUp, patience);
      const asking = setInterval(() => {
        for (const listener of listeners) listener();
      }, timeToAsk);
      waiting.add(go);
    });
  }

  return {
    onShortage(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    hold() {
      held++;
      return () => held--;
    },
    async use(open, waits = true) {
      for (;;) {
        while (used >= limit) {
          if (!waits || held >= limit) throw noneFree();
          await freeSlot();
        }
        used++;
        try {
          const channel = await open();
          channel.once('close', () => {
            closedAt = performance.now();
            release();
          });
          return channel;
        } catch (error) {
          release();
          // The server refused the channel itself while others are open: learn its limit and wait for one of them.
          if (!isRefusedChannel(error) || used === 0) throw error;
          if (performance.now() - closedAt < closingMs) await pause(closingMs / 10);
          else limit = used;
        }
      }
    },
  };
}

const noneFree = () => namedFailure('no_further_channel');

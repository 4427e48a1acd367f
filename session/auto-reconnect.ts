import { hasFailed, isLeftToUser, isLost } from './managed-session.ts';
import type { SessionStore } from './session-store.ts';

export const usualReconnectDelays: readonly number[] = [3000, 8000, 15_000, 25_000, 25_000];
/** From then on, for sessions that are used though nobody looks at them. */
const lastingDelay = 60_000;

export interface AutoReconnectOptions {
  sessions: SessionStore;
  connect: (sessionId: string) => Promise<void>;
  /** The user's setting, asked again for every attempt. */
  isWanted: () => Promise<boolean>;
  /** Nothing brings the lost connection back any more, unless the user does. */
  gaveUp: (sessionId: string) => void;
  /** Milliseconds before each attempt, counted from the end of the one before. */
  delays: readonly number[];
  /** Goes on with further attempts until there is a connection. */
  isLasting: (sessionId: string) => boolean;
}

interface Series {
  attempts: number;
  timer?: ReturnType<typeof setTimeout> | undefined;
}

/** Brings connections back that broke off. Whatever the user does with the session meanwhile comes first. */
export function startAutoReconnect({
  sessions,
  connect,
  isWanted,
  gaveUp,
  delays,
  isLasting,
}: AutoReconnectOptions): {
  /** The network or the user is back: tries at once, also what it had given up. */
  hurry(): void;
} {
  /** By session, from the loss until there is a connection again or no more attempt. */
  const running = new Map<string, Series>();
  /** Sessions whose last attempt was in vain, until there is new hope. */
  const exhausted = new Set<string>();

  sessions.follow(({ now, before }) => {
    if (now?.status === 'connected') {
      end(now.id);
    } else if (now && isLost(now)) {
      if (before?.status !== 'disconnected') void begin(now.id);
    } else if (now && hasFailed(now)) {
      if (before?.status !== 'failed') schedule(now.id);
    } else if (now && isLeftToUser(now)) {
      end(now.id);
      if (!before || !isLeftToUser(before)) gaveUp(now.id);
    } else if (now?.status !== 'connecting') {
      giveUp((now ?? before)?.id ?? '');
    }
  });

  return {
    hurry() {
      for (const [id, { timer }] of running) if (timer) resume(id);
      for (const id of exhausted) {
        const session = sessions.get(id);
        if (session && (isLost(session) || hasFailed(session))) resume(id);
      }
      exhausted.clear();
    },
  };

  /** The first attempt is due. */
  function resume(id: string): void {
    clearTimeout(running.get(id)?.timer);
    const series: Series = { attempts: 0 };
    running.set(id, series);
    void attempt(id, series);
  }

  async function begin(id: string): Promise<void> {
    const series: Series = { attempts: 0 };
    running.set(id, series);
    if (await isStillWanted(id, series)) schedule(id);
  }

  function schedule(id: string): void {
    const series = running.get(id);
    if (!series) {
      // It was the user who tried.
      gaveUp(id);
      return;
    }
    if (!series.timer) {
      const delay = delays[series.attempts++] ?? (isLasting(id) ? lastingDelay : undefined);
      if (delay === undefined) {
        exhausted.add(id);
        giveUp(id);
        return;
      }
      series.timer = setTimeout(() => attempt(id, series), delay);
    }
    sessions.update(id, { willReconnect: true });
  }

  async function attempt(id: string, series: Series): Promise<void> {
    series.timer = undefined;
    if (!(await isStillWanted(id, series))) return;
    // The user may have been faster: then that attempt counts.
    if (sessions.get(id)?.status !== 'connecting') await connect(id);
  }

  /** False also when the session has gone another way while the setting was read. */
  async function isStillWanted(id: string, series: Series): Promise<boolean> {
    // A setting that can't be read keeps nobody from his server.
    const wanted = await isWanted().catch(() => true);
    if (running.get(id) !== series) return false;
    if (!wanted) giveUp(id);
    return wanted;
  }

  function giveUp(id: string): void {
    if (end(id)) gaveUp(id);
  }

  function end(id: string): boolean {
    clearTimeout(running.get(id)?.timer);
    if (sessions.get(id)?.willReconnect) sessions.update(id, { willReconnect: false });
    return running.delete(id);
  }
}

import { translateError } from '#core/errors/translate-error.ts';
import type { SessionStore } from './session-store.ts';

/** In milliseconds. A file browser that the new page shows again says so much earlier. */
const timeToRetain = 30_000;

/** Ends the sessions of file browsers once these are left and all work is done. Terminals stay. */
export function createFileSessions(
  sessions: SessionStore,
  hasTransfers: (sessionId: string) => boolean,
  destroySession: (sessionId: string) => Promise<void>,
) {
  /** By session, how many pieces of work hold it. */
  const leases = new Map<string, number>();
  /** To end as soon as they are idle. */
  const leaving = new Set<string>();
  /** Those that the page before has left, until a file browser retains them. */
  const left = new Set<string>();

  function leaveUnretained(): void {
    for (const id of left) leaving.add(id);
    left.clear();
    endIdleSessions();
  }

  function endIdleSessions(): void {
    for (const id of [...leaving].filter((id) => !leases.has(id) && !hasTransfers(id))) {
      leaving.delete(id);
      // It may have become a terminal meanwhile.
      if (sessions.get(id)?.purpose !== 'sftp') continue;
      destroySession(id).catch((error) =>
        console.warn(`[SFTP] Failed to release session ${id}: ${translateError(error)}`),
      );
    }
  }

  return {
    /** To be called when a transfer has ended. */
    endIdleSessions,

    /** Holds the session over a piece of work. Call what it returns at the end. */
    acquireSFTPWorkLease(sessionId: string): () => void {
      leases.set(sessionId, (leases.get(sessionId) ?? 0) + 1);
      let isHeld = true;
      return () => {
        if (!isHeld) return;
        isHeld = false;
        const others = (leases.get(sessionId) ?? 1) - 1;
        if (others) leases.set(sessionId, others);
        else leases.delete(sessionId);
        endIdleSessions();
      };
    },

    /** A new page shows none of the former one's file browsers, unless it retains their sessions soon. */
    leaveSFTPSessions(): void {
      for (const { id, purpose } of sessions.list()) if (purpose === 'sftp') left.add(id);
      if (left.size > 0) setTimeout(leaveUnretained, timeToRetain);
    },

    /** The file browser is left: its session ends after the last transfer. */
    releaseSFTPSessionWhenIdle(sessionId: string): void {
      leaving.add(sessionId);
      endIdleSessions();
    },

    /** The file browser is shown again. */
    retainSFTPSession(sessionId: string): void {
      leaving.delete(sessionId);
      left.delete(sessionId);
    },
  };
}

import { awayLimit } from '#contract/link.ts';
import { translateError } from '#core/errors/translate-error.ts';
import type { SessionStore } from './session-store.ts';

/** Ends the sessions of file browsers once these are left and all work is done. Terminals stay. */
export function createFileSessions(
  sessions: SessionStore,
  carriesFiles: (sessionId: string) => boolean,
  destroySession: (sessionId: string) => Promise<void>,
) {
  /** By session, how many pieces of work hold it. */
  const leases = new Map<string, number>();
  /** To end as soon as they are idle. */
  const leaving = new Set<string>();
  /** Sessions that no page shows at the moment, with the timer that ends each. */
  const left = new Map<string, ReturnType<typeof setTimeout>>();

  function dropTimer(id: string): void {
    clearTimeout(left.get(id));
    left.delete(id);
  }

  function release(id: string): void {
    dropTimer(id);
    leaving.add(id);
    endIfIdle(id);
  }

  function endIdleSessions(): void {
    for (const id of leaving) endIfIdle(id);
  }

  function endIfIdle(id: string): void {
    if (leases.has(id) || carriesFiles(id)) return;
    leaving.delete(id);
    // The files of a terminal go over its own session.
    if (sessions.get(id)?.purpose !== 'sftp') return;
    destroySession(id).catch((error) =>
      console.warn(`[SFTP] Failed to release session ${id}: ${translateError(error)}`),
    );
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

    /** Another page begins. The one before may wait to have its file browsers again. */
    leaveSFTPSessions(patience = awayLimit): void {
      for (const { id, purpose } of sessions.list())
        if (purpose === 'sftp' && !left.has(id)) left.set(id, setTimeout(release, patience, id));
    },

    /** The file browser is left: its session ends after the last transfer. */
    releaseSFTPSessionWhenIdle: release,

    /** The file browser is shown again. */
    retainSFTPSession(sessionId: string): void {
      leaving.delete(sessionId);
      dropTimer(sessionId);
    },
  };
}

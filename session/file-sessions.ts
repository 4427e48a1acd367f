import { awayLimit } from '#contract/link.ts';
import { translateError } from '#core/errors/translate-error.ts';
import type { SessionStore } from './session-store.ts';

/** Ends the sessions of file browsers once these are left and all transfers are done. Terminals stay. */
export function createFileSessions(
  sessions: SessionStore,
  carriesFiles: (sessionId: string) => boolean,
  destroySession: (sessionId: string) => Promise<void>,
) {
  /** To end as soon as they are idle. */
  const leaving = new Set<string>();
  /** Sessions that no page shows at the moment, with the timer that ends each. */
  const left = new Map<string, ReturnType<typeof setTimeout>>();

  function retain(id: string): void {
    leaving.delete(id);
    clearTimeout(left.get(id));
    left.delete(id);
  }

  function release(id: string): void {
    retain(id);
    leaving.add(id);
    endIdleSessions();
  }

  function endIdleSessions(): void {
    for (const id of leaving) {
      if (carriesFiles(id)) continue;
      leaving.delete(id);
      // The files of a terminal go over its own session.
      if (sessions.get(id)?.purpose !== 'sftp') continue;
      destroySession(id).catch((error) =>
        console.warn(`[SFTP] Failed to release session ${id}: ${translateError(error)}`),
      );
    }
  }

  return {
    /** To be called when a transfer has ended. */
    endIdleSessions,

    /** Another page begins. The one before may wait to have its file browsers again. */
    leaveSFTPSessions(patience = awayLimit): void {
      for (const { id, purpose } of sessions.list())
        if (purpose === 'sftp' && !left.has(id)) left.set(id, setTimeout(release, patience, id));
    },

    /** The file browser is left: its session ends after the last transfer. */
    releaseSFTPSessionWhenIdle: release,

    /** The file browser is shown again. */
    retainSFTPSession: retain,
  };
}

import type { Host } from '#core/hosts/host.ts';
import { NotesOfKind } from '#core/page-notes.ts';
import type { ManagedSSHSession } from './managed-session.ts';
import type { SessionStore } from './session-store.ts';

/** What only the page knows of a session. */
export type SessionNote = Pick<
  ManagedSSHSession,
  | 'purpose'
  | 'protocol'
  | 'hostId'
  | 'zorvaneTarget'
  | 'host'
  | 'status'
  | 'error'
  | 'cols'
  | 'rows'
  | 'createdAt'
  | 'connectedAt'
  | 'lastFocusedAt'
  | 'target'
  | 'closeReason'
  | 'willReconnect'
>;

/** Keeps a note of every session for the next page, and gives those of the page before. */
export function keepSessionNotes(sessions: SessionStore): NotesOfKind<SessionNote> {
  const notes = new NotesOfKind<SessionNote>('sessions');
  sessions.follow(({ now, before }) => {
    if (now) notes.write(now.id, noteOf(now));
    else notes.forget(before.id);
  });
  return notes;
}

function noteOf(session: ManagedSSHSession): SessionNote {
  const { purpose, protocol, hostId, zorvaneTarget, host, error, cols, rows, createdAt } = session;
  const { connectedAt, lastFocusedAt, target, closeReason, willReconnect } = session;
  const isAsking = session.pendingHostKey !== null || session.pendingAuthentication !== null;
  return {
    purpose,
    protocol,
    hostId,
    ...(zorvaneTarget && { zorvaneTarget }),
    host: host && withoutSecrets(host),
    // The next page has to connect before the same can be asked again.
    status: isAsking ? 'connecting' : session.status,
    error,
    cols,
    rows,
    createdAt,
    connectedAt,
    lastFocusedAt,
    target,
    closeReason,
    willReconnect,
  };
}

/** Both may hold the user's tokens. */
function withoutSecrets({ environment, startupCommand, ...host }: Host): Host {
  return host;
}

import type { TextPath } from '#core/localization/text-key.ts';
import { isAsking, type ManagedSSHSession, wasTurnedAway } from '#session/managed-session.ts';
import type { StatusTone } from '#ui/controls/status-pill.tsx';

/** What a list says about a session that goes on. */
export function sessionStatus(session: ManagedSSHSession): { label: TextPath<'sessions'>; tone: StatusTone } {
  const { status, pendingHostKey, pendingAuthentication } = session;
  if (status === 'connected') return { label: 'status.connected', tone: 'success' };
  if (pendingHostKey) return { label: 'status.confirmHostKey', tone: 'warning' };
  // The connection that asks for a code waits for it.
  if (pendingAuthentication) return { label: 'status.waitingForAuthentication', tone: 'warning' };
  if (status === 'connecting') return { label: 'status.connecting', tone: 'info' };
  if (wasTurnedAway(session)) return { label: 'status.endedByServer', tone: 'warning' };
  if (status === 'disconnected') return { label: 'status.closed', tone: 'warning' };
  return { label: 'status.failed', tone: 'danger' };
}

/** Null also while the session waits for an answer: that is no failure. */
export const sessionFailure = (session: ManagedSSHSession): string | null =>
  isAsking(session) ? null : session.error;

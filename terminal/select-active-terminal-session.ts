import type { ManagedSSHSession } from '#session/managed-session.ts';

/** The connected terminal that the user has looked at last; among those never looked at, the newest. */
export function selectActiveTerminalSession(
  sessions: readonly ManagedSSHSession[],
): ManagedSSHSession | null {
  const [first = null] = sessions
    .filter(({ host, purpose, status }) => host && purpose === 'terminal' && status === 'connected')
    .sort((a, b) => (b.lastFocusedAt ?? 0) - (a.lastFocusedAt ?? 0) || beginOf(b) - beginOf(a));
  return first;
}

const beginOf = ({ connectedAt, createdAt }: ManagedSSHSession) => connectedAt ?? createdAt;

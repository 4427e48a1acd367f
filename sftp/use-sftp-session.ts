import { useEffect, useState } from 'react';
import type { ManagedSSHSession } from '#session/managed-session.ts';
import { sshSessionManager } from '#session/session-manager.ts';
import { useManagedSSHSession } from '#ui/sessions/use-managed-sessions.ts';

/** A session that was opened a moment ago may not be there yet. Milliseconds. */
const grace = 500;

/** Holds the session while its files are shown. `isExpected`: it may still come. */
export function useSFTPSession(id: string | null): {
  session: ManagedSSHSession | null;
  isExpected: boolean;
} {
  const session = useManagedSSHSession(id);
  useEffect(() => {
    if (!id) return;
    sshSessionManager.retainSFTPSession(id);
    return () => sshSessionManager.releaseSFTPSessionWhenIdle(id);
  }, [id]);

  const isMissing = id !== null && session === null;
  const [givenUp, setGivenUp] = useState<string | null>(null);
  useEffect(() => {
    if (!isMissing) return;
    const timer = setTimeout(() => setGivenUp(id), grace);
    return () => clearTimeout(timer);
  }, [id, isMissing]);
  return { session, isExpected: isMissing && givenUp !== id };
}

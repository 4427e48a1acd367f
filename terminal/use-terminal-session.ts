import { useEffect, useState } from 'react';
import { getHost } from '../core/hosts/host-store.ts';
import type { ManagedSSHSession } from '../session/managed-session.ts';
import { sshSessionManager } from '../session/session-manager.ts';
import { useTranslation } from '../ui/language/use-translation.ts';
import { navigation } from '../ui/navigation/navigation.ts';
import type { ParametersOf } from '../ui/navigation/paths.ts';
import { useIsFocused } from '../ui/navigation/screen.tsx';
import { useManagedSSHSession } from './use-managed-sessions.ts';

export type TerminalConnectionState =
  'missing-host' | 'host-key-changed' | 'host-key-unknown' | ManagedSSHSession['status'];

export interface TerminalSessionController {
  session: ManagedSSHSession | null;
  connectionState: TerminalConnectionState;
  title: string;
  /** User name, address and port. */
  subtitle: string;
  /** Leaves the screen and ends the session. */
  close: () => void;
}

/** The session that the screen's parameters name; for a host without one, a new session. */
export function useTerminalSession({
  sessionId,
  hostId,
}: ParametersOf<'/terminal'>): TerminalSessionController {
  const { t } = useTranslation('terminal');
  const isFocused = useIsFocused();
  /** Undefined: still to be found. Null: there is none. */
  const [shownId, setShownId] = useState<string | null | undefined>(() => knownSession(sessionId));
  const live = useManagedSSHSession(shownId ?? null);
  /** What the screen shows while it goes away. */
  const [closed, setClosed] = useState<ManagedSSHSession | null>(null);
  const session = closed ?? live;

  useEffect(() => {
    let isCurrent = true;
    findSession(sessionId, hostId)
      .catch(() => null)
      .then((id) => isCurrent && setShownId(id));
    return () => {
      isCurrent = false;
    };
  }, [sessionId, hostId]);

  useEffect(() => {
    if (isFocused && shownId) sshSessionManager.markFocused(shownId);
  }, [isFocused, shownId]);

  const host = session?.host;
  const connectionState = session ? stateOf(session) : shownId === undefined ? 'connecting' : 'missing-host';
  const loading = connectionState !== 'missing-host';
  return {
    session,
    connectionState,
    title: host?.name ?? t(loading ? 'session.hostLoading' : 'session.title'),
    subtitle: host ? `${host.username ? `${host.username}@` : ''}${host.address}:${host.port}` : '',
    close() {
      setClosed(session);
      navigation.back();
      if (session) void sshSessionManager.destroy(session.id);
    },
  };
}

const knownSession = (id: string | undefined) => (id ? sshSessionManager.getSession(id)?.id : undefined);

async function findSession(
  sessionId: string | undefined,
  hostId: string | undefined,
): Promise<string | null> {
  const known = knownSession(sessionId);
  if (known) return known;
  const host = hostId ? await getHost(hostId) : null;
  if (!host) return null;
  const protocol = host.protocol === 'telnet' ? 'telnet' : 'ssh';
  return sshSessionManager.openHostSession(host.id, undefined, undefined, { protocol });
}

function stateOf({ pendingHostKey, status }: ManagedSSHSession): TerminalConnectionState {
  if (!pendingHostKey) return status;
  return pendingHostKey.code === 'ssh_host_key_changed' ? 'host-key-changed' : 'host-key-unknown';
}

import { useEffect, useState } from 'react';
import { useTerminalThemeSettings } from '#terminal/use-terminal-preferences.ts';
import { useResolvedTerminalTheme } from '#terminal/use-terminal-theme.ts';
import { useManagedSSHSessions } from '#ui/sessions/use-managed-sessions.ts';
import { type SurfaceEvents, TerminalSessionSurface } from './terminal-session-surface.tsx';

interface TerminalSessionStackProps extends SurfaceEvents {
  activeSessionId: string | null;
  /** Nothing covers the terminal screen. */
  screenFocused: boolean;
}

/** In milliseconds, for the first text to be painted. */
const headStart = 100;

/**
 * The live terminals of all sessions, one over the other, so that another one is there at once. Fills its parent, which
 * must be positioned.
 */
export function TerminalSessionStack({
  activeSessionId,
  screenFocused,
  ...events
}: TerminalSessionStackProps) {
  const { preferences } = useTerminalThemeSettings();
  const theme = useResolvedTerminalTheme();
  // The terminal that the user waits for comes first, then all others.
  const [isFirstReady, setIsFirstReady] = useState(false);
  const [hasHidden, setHasHidden] = useState(false);
  useEffect(() => {
    if (!isFirstReady) return;
    const timer = setTimeout(() => setHasHidden(true), headStart);
    return () => clearTimeout(timer);
  }, [isFirstReady]);
  return useManagedSSHSessions()
    .filter(
      ({ id, purpose, status }) =>
        // What has ended out of sight needs no terminal until somebody looks at it.
        purpose === 'terminal' && (id === activeSessionId || (hasHidden && status !== 'disconnected')),
    )
    .map((session) => (
      <TerminalSessionSurface
        key={session.id}
        session={session}
        active={screenFocused && session.id === activeSessionId}
        preferences={preferences}
        theme={theme}
        onReady={() => setIsFirstReady(true)}
        {...events}
      />
    ));
}

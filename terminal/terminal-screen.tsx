import { useLayoutEffect, useRef } from 'react';
import { useKeyboardOverlap } from '#ui/controls/keyboard-overlap.ts';
import { Screen } from '#ui/controls/screen.tsx';
import { giveLine, tellArrival } from '#ui/controls/steady-input.ts';
import { confirmExternalLink } from '#ui/external-pages/confirm-external-link.ts';
import { useIsFocused, useParameters } from '#ui/navigation/screen.tsx';
import { LostKeysNotice } from './connection/lost-keys-notice.tsx';
import { TerminalConnectionOverlay } from './connection/terminal-connection-overlay.tsx';
import { useTerminalSession } from './connection/use-terminal-session.ts';
import { DockOverlays } from './dock/dock-overlays.tsx';
import { TerminalDock } from './dock/terminal-dock.tsx';
import { useTerminalInteractions } from './interaction/use-terminal-interactions.ts';
import { TerminalSessionStack } from './surface/terminal-session-stack.tsx';
import { useKeptPage } from './surface/use-kept-page.ts';
import { terminalColors } from './terminal-colors.ts';
import styles from './terminal-screen.module.css';
import { useResolvedTerminalTheme } from './use-terminal-theme.ts';

/** One session at a time, in the colours of the terminal. All of them go on running when the screen is left. */
export function TerminalScreen() {
  const parameters = useParameters<'/terminal'>();
  const session = useTerminalSession(parameters);
  const interactions = useTerminalInteractions(session, parameters);
  const colors = terminalColors(useResolvedTerminalTheme());
  const page = useRef<HTMLDivElement>(null);
  useKeptPage(page);
  const { sessionId, hasText } = session;
  const opened = hasText ? '' : (sessionId ?? '');
  const connection = session.managedSession?.nativeSessionId ?? opened;
  useLayoutEffect(() => {
    // Another shell stands there.
    tellArrival();
    if (sessionId) giveLine(sessionId, connection);
  }, [sessionId, connection]);

  return (
    <Screen
      ref={page}
      className={styles.page}
      style={{ ...colors, paddingBottom: useKeyboardOverlap(page) }}
      data-connection={connection}
    >
      <div className={styles.terminal}>
        <div className={styles.sessions}>
          <TerminalSessionStack
            activeSessionId={session.sessionId}
            screenFocused={useIsFocused()}
            onInput={(id, text) => interactions.handleTerminalInput(id, text)}
            onCursorKeyMode={(id, mode) => interactions.handleCursorKeyMode(id, mode)}
            onOpenLink={(_, link) => confirmExternalLink(link)}
            onRegisterHandle={(id, handle) => interactions.registerTerminalHandle(id, handle)}
          />
        </div>
        <LostKeysNotice />
        <TerminalConnectionOverlay session={session} colors={colors} />
      </div>
      {/* A lost connection takes nothing away that the user is looking at. */}
      {(session.hasText || session.connectionState === 'disconnected') && (
        <TerminalDock session={session} interactions={interactions} />
      )}
      <DockOverlays session={session} interactions={interactions} />
    </Screen>
  );
}

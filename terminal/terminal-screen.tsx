import { Unplug } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { sshSessionManager } from '../session/session-manager.ts';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { useKeyboardOverlap } from '../ui/controls/keyboard-overlap.ts';
import { NavigationBar } from '../ui/controls/navigation-bar.tsx';
import { Screen } from '../ui/controls/screen.tsx';
import { confirmExternalLink } from '../ui/external-pages/confirm-external-link.ts';
import { useTranslation } from '../ui/language/use-translation.ts';
import { navigation } from '../ui/navigation/navigation.ts';
import { useIsFocused, useParameters } from '../ui/navigation/screen.tsx';
import { TerminalConnectionOverlay } from './terminal-connection-overlay.tsx';
import { TerminalConnectionStatus } from './terminal-connection-status.tsx';
import { TerminalKeyRow } from './terminal-key-row.tsx';
import type { TerminalViewHandle } from './terminal-native-view.tsx';
import styles from './terminal-screen.module.css';
import { TerminalSessionSurface } from './terminal-session-surface.tsx';
import { useTerminalKeys } from './use-terminal-keys.ts';
import { useTerminalSession } from './use-terminal-session.ts';

/** One session, in the colours of the terminal. It goes on running when the screen is left. */
export function TerminalScreen() {
  const { t } = useTranslation('sessions');
  const isFocused = useIsFocused();
  const controller = useTerminalSession(useParameters<'/terminal'>());
  const { session, connectionState, title } = controller;
  const isConnected = connectionState === 'connected';
  const page = useRef<HTMLDivElement>(null);
  const terminal = useRef<TerminalViewHandle>(null);
  const { keys, ...keyEvents } = useTerminalKeys(session?.id, terminal);

  // At the beginning too: a sheet that asks for the login gives the focus back to where it was before.
  const isAlive = isConnected || connectionState === 'connecting';
  const focusedState = isFocused && session && isAlive ? connectionState : null;
  useEffect(() => {
    if (focusedState) void terminal.current?.view.focus();
  }, [focusedState]);

  return (
    <Screen ref={page} className={styles.screen} style={{ paddingBottom: useKeyboardOverlap(page) }}>
      <NavigationBar
        title={title}
        titleAccessory={session && <TerminalConnectionStatus session={session} />}
        onBack={navigation.back}
        action={
          session &&
          isConnected && (
            <IconButton
              icon={Unplug}
              appearance="plain"
              accessibilityLabel={t('actions.closeConnectionTo', { name: title })}
              onClick={() => sshSessionManager.disconnect(session.id)}
            />
          )
        }
      />
      <div className={styles.terminal}>
        {session && (
          <TerminalSessionSurface
            key={session.id}
            ref={terminal}
            session={session}
            active={isFocused}
            onOpenLink={({ link }) => confirmExternalLink(link)}
            {...keyEvents}
          />
        )}
        <TerminalConnectionOverlay {...controller} />
      </div>
      {isConnected && <TerminalKeyRow {...keys} />}
    </Screen>
  );
}

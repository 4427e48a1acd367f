import { type RefObject, useEffect, useMemo } from 'react';
import { defaultTerminalViewProperties, type TerminalViewEvents } from '../contract/terminal-view.ts';
import { defaultTerminalTheme } from '../session/default-terminal-theme.ts';
import type { ManagedSSHSession } from '../session/managed-session.ts';
import { sshSessionManager } from '../session/session-manager.ts';
import { TerminalNativeView, type TerminalViewHandle } from './terminal-native-view.tsx';

interface TerminalSessionSurfaceProps
  extends Pick<TerminalViewEvents, 'onInput' | 'onCursorKeyMode' | 'onOpenLink'> {
  ref: RefObject<TerminalViewHandle | null>;
  session: ManagedSSHSession;
  /** Shown, and the one that gets what is typed. */
  active: boolean;
}

/** The live terminal of one session: give it the session's id as key. */
export function TerminalSessionSurface({
  ref,
  session,
  active,
  onInput,
  onCursorKeyMode,
  onOpenLink,
}: TerminalSessionSurfaceProps) {
  const { id } = session;
  const editable = active && session.status === 'connected';
  const properties = useMemo(
    () => ({ ...defaultTerminalViewProperties, theme: defaultTerminalTheme, shown: active, editable }),
    [active, editable],
  );

  useEffect(
    () =>
      sshSessionManager.subscribeOutput(id, (text, replayed) => ref.current?.output.write(text, replayed)),
    [id, ref],
  );

  const resize = ({ cols, rows }: { cols: number; rows: number }) => {
    // A failure stands in the terminal.
    sshSessionManager.resize(id, cols, rows).catch(() => {});
  };
  return (
    <TerminalNativeView
      ref={ref}
      properties={properties}
      events={{
        onReady: resize,
        onResize: resize,
        onInput,
        // Programs wait for these in hidden sessions too.
        onReply: ({ data }) => sendToSession(id, data),
        onCursorKeyMode,
        onOpenLink,
      }}
    />
  );
}

/** A connection that breaks says so by itself. */
export function sendToSession(id: string | undefined, data: string): void {
  if (id) sshSessionManager.write(id, data).catch(() => {});
}

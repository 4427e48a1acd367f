import { type RefObject, useState } from 'react';
import { encodeTerminalKey } from '../modules/velmora-terminal/key-encoding.ts';
import type { TerminalViewHandle } from './terminal-native-view.tsx';
import { sendToSession } from './terminal-session-surface.tsx';

export interface TerminalKeys {
  /** Control is held for the next key, from whichever keyboard. */
  control: boolean;
  toggleControl: () => void;
  press: (key: string) => void;
}

/** The keys beside the phone's own keyboard, and what they have in common with it. */
export function useTerminalKeys(
  sessionId: string | undefined,
  terminal: RefObject<TerminalViewHandle | null>,
) {
  const [control, setControl] = useState(false);
  const [applicationCursorKeys, setApplicationCursorKeys] = useState(false);

  const holdControl = (on: boolean) => {
    setControl(on);
    void terminal.current?.view.setControlModifier(on);
  };
  const keys: TerminalKeys = {
    control,
    toggleControl: () => holdControl(!control),
    press(key) {
      const sent = encodeTerminalKey(key, { control, alt: false, shift: false });
      // Some full-screen programs know arrows only in the form that they have asked for.
      sendToSession(sessionId, applicationCursorKeys ? sent.replace(/\[([ABCDHF])$/, 'O$1') : sent);
      holdControl(false);
    },
  };
  return {
    keys,
    onInput({ data }: { data: string }) {
      sendToSession(sessionId, data);
      holdControl(false);
    },
    onCursorKeyMode: ({ application }: { application: boolean }) => setApplicationCursorKeys(application),
  };
}

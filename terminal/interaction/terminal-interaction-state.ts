import type { KeyModifiers } from '#modules/velmora-terminal/key-encoding.ts';

export interface TerminalInteractionState {
  /** The tool that the dock shows; null: the key strip. */
  panel: string | null;
  /** Opens once the on-screen keyboard has gone: there is no room for both. */
  pendingPanel: string | null;
  /** The tool that lies over the terminal. */
  overlay: string | null;
  keyboardVisible: boolean;
  /** Held for the next key, from whichever keyboard. */
  modifiers: KeyModifiers;
}

type TerminalInteractionAction =
  | { type: 'reset' }
  | { type: 'keyboard'; visible: boolean }
  | { type: 'panel'; panel: string | null; waitForKeyboard: boolean }
  | { type: 'cancel-pending' }
  | { type: 'overlay'; overlay: string | null }
  | { type: 'modifiers'; modifiers: KeyModifiers };

export const noModifiers: KeyModifiers = { control: false, alt: false, shift: false };

export const createTerminalInteractionState = (): TerminalInteractionState => ({
  panel: null,
  pendingPanel: null,
  overlay: null,
  keyboardVisible: false,
  modifiers: noModifiers,
});

export function terminalInteractionReducer(
  state: TerminalInteractionState,
  action: TerminalInteractionAction,
): TerminalInteractionState {
  switch (action.type) {
    case 'reset':
      return { ...createTerminalInteractionState(), keyboardVisible: state.keyboardVisible };
    case 'keyboard':
      return action.visible
        ? { ...state, keyboardVisible: true, panel: null }
        : {
            ...state,
            keyboardVisible: false,
            panel: state.pendingPanel ?? state.panel,
            pendingPanel: null,
          };
    case 'panel':
      return action.waitForKeyboard && action.panel
        ? { ...state, pendingPanel: action.panel }
        : { ...state, panel: action.panel, pendingPanel: null };
    case 'cancel-pending':
      return { ...state, pendingPanel: null };
    case 'overlay':
      return { ...state, overlay: action.overlay };
    case 'modifiers':
      return { ...state, modifiers: action.modifiers };
  }
}

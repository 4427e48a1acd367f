import type { KeyModifiers } from '#modules/velmora-terminal/key-encoding.ts';

/** The open panel of the dock. Closed, it shows the key strip. */
export type DockMode = 'closed' | DockPanel;
export type DockPanel = 'keys' | 'snippets' | 'themes';

export interface TerminalInteractionState {
  dockMode: DockMode;
  /** Opens once the on-screen keyboard has gone: there is no room for both. */
  pendingDockMode: DockMode | null;
  keyboardVisible: boolean;
  /** Held for the next key, from whichever keyboard. */
  modifiers: KeyModifiers;
}

type TerminalInteractionAction =
  | { type: 'reset' }
  | { type: 'keyboard'; visible: boolean }
  | { type: 'dock'; mode: DockMode; waitForKeyboard: boolean }
  | { type: 'cancel-pending' }
  | { type: 'modifiers'; modifiers: KeyModifiers };

export const noModifiers: KeyModifiers = { control: false, alt: false, shift: false };

export const createTerminalInteractionState = (): TerminalInteractionState => ({
  dockMode: 'closed',
  pendingDockMode: null,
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
        ? { ...state, keyboardVisible: true, dockMode: 'closed' }
        : {
            ...state,
            keyboardVisible: false,
            dockMode: state.pendingDockMode ?? state.dockMode,
            pendingDockMode: null,
          };
    case 'dock':
      return action.waitForKeyboard && action.mode !== 'closed'
        ? { ...state, pendingDockMode: action.mode }
        : { ...state, dockMode: action.mode, pendingDockMode: null };
    case 'cancel-pending':
      return { ...state, pendingDockMode: null };
    case 'modifiers':
      return { ...state, modifiers: action.modifiers };
  }
}

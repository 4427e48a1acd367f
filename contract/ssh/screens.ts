import type { TerminalSize } from '#contract/terminal-size.ts';
import type { SessionClosed } from './session.ts';

/**
 * What sessions show outlives the page that opened them. The app names each screen with a `screenId`; sessions that
 * follow each other under one are shown on the same, the later below the earlier.
 */
export interface ScreenCalls {
  listScreens(): Promise<ScreenState[]>;
  /** Sends `onScreen`, and from there on the output. A page that takes over hears nothing of a session before. */
  showScreen(screenId: string): Promise<void>;
  /** A line of the app's own, which it has already shown itself. */
  writeToScreen(screenId: string, text: string): Promise<void>;
  forgetScreen(screenId: string): Promise<void>;
}

export interface ScreenState {
  screenId: string;
  /** The last one that was opened for it. */
  sessionId: string;
  /** Null while the session lives. */
  closed: SessionClosed | null;
}

export interface ScreenEvents {
  onScreen: ShownScreen;
}

/** Output that leaves a fresh terminal of this size as the screen is. Has to be acknowledged like any other. */
export interface ShownScreen extends TerminalSize {
  screenId: string;
  text: string;
}

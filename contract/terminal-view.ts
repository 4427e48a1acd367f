import type { TerminalSize } from './terminal-size.ts';

/** Any property may change while the view lives, without loss of screen or scrollback. */
export interface TerminalViewProperties {
  /** Hidden views keep their grid and take in all output, but nothing is painted and the GPU is left to the shown one. */
  shown: boolean;
  /** True only for the shown view of a connected session. */
  editable: boolean;
  /** Name and description of the field that takes the keys, for a screen reader. */
  label: string;
  description: string;
  /** A custom font is in the page's `FontRegistry` under its id. */
  fontFamily: TerminalFontId;
  /** Whole number within `terminalFontSize`. */
  fontSize: number;
  /** Factor from 1 to 2. */
  lineHeight: number;
  /** Lines above the screen, 500 to 50,000. */
  scrollback: number;
  cursorStyle: 'block' | 'underline' | 'bar';
  cursorBlink: boolean;
  theme: XtermTheme;
}

export const terminalFontSize = { min: 9, max: 24 } as const;

export type TerminalFontId =
  | 'builtin:meslo'
  | 'builtin:dejavu-sans-mono'
  | 'builtin:ubuntu-mono'
  | 'builtin:cascadia-code'
  | 'builtin:jetbrains-mono'
  | 'builtin:fira-code'
  | 'system:monospace'
  | `custom:${string}`;

type ANSIColor = 'black' | 'red' | 'green' | 'yellow' | 'blue' | 'magenta' | 'cyan' | 'white';

/** Colours are "#rrggbb" or "#rrggbbaa". */
export type XtermTheme = Record<
  | 'background'
  | 'foreground'
  | 'cursor'
  | 'selectionBackground'
  | ANSIColor
  | `bright${Capitalize<ANSIColor>}`,
  string
> & { cursorAccent?: string; selectionInactiveBackground?: string };

export interface ProgramScroll {
  /** Down for a positive number. */
  lines: number;
  /** Where, counted from the screen's upper left corner. */
  column: number;
  row: number;
}

export interface TerminalViewEvents {
  /** Once, after the first measurement; nothing is written before it. */
  onReady(size: TerminalSize): void;
  /** At every change of the grid. Never below the smallest size. */
  onResize(size: TerminalSize): void;
  /** Typed or pasted text, ready to be sent. */
  onInput(input: { data: string }): void;
  /** Before a text is pasted that somebody has to read first. False: it shall not be. */
  onDoubtfulPaste(paste: DoubtfulPaste): Promise<boolean>;
  /** The terminal's own answers to a program, such as its cursor position; hidden views send them too. */
  onReply(reply: { data: string }): void;
  /** While on, the key strip sends ESC O A instead of ESC [ A. */
  onCursorKeyMode(mode: { application: boolean }): void;
  /** In a full-screen program that leaves the mouse alone. False: it isn't tmux, and gets arrow keys. */
  onScrollProgram(scroll: ProgramScroll): Promise<boolean>;
  onOpenLink(target: { link: string }): void;
  /** What is new on the screen of the shown view, for a screen reader, each time that the output rests. */
  onNews(news: { text: string }): void;
  onDirectionGesture(gesture: DirectionGesture): void;
  /** "changed" comes before the `onResize` that it causes, and "ended" always comes last. */
  onFontSizeChange(change: { phase: 'changed' | 'ended'; fontSize: number }): void;
  /** After a long press. Null: it is over. The system's own menu serves the mouse. */
  onTouchSelection(selection: TerminalSelection | null): void;
  /** Whether a badge in the top right corner would hide text. */
  onCornerText(corner: { hasText: boolean }): void;
}

export interface DoubtfulPaste {
  text: string;
  /** The program takes it for typed lines, each with its Enter. */
  runs: boolean;
  /** It has signs that turn the direction of writing: where it was copied, it may have read otherwise. */
  isTurned: boolean;
}

/** In pixels of the view, which may end before the selection does. */
export interface TerminalSelection {
  /** Empty where there was nothing to select. */
  text: string;
  /** The middle. */
  x: number;
  top: number;
  bottom: number;
}

/** A drag that sends cursor keys. Always finishes with "ended" or "cancelled". */
export interface DirectionGesture {
  phase: 'pending' | 'active' | 'ended' | 'cancelled';
  /** Absent until it is settled. */
  direction?: 'up' | 'down' | 'left' | 'right';
  /** 0 to 4. */
  speed: number;
}

export interface TerminalViewCommands {
  /** Applied in call order; resolves when the text is drawn. */
  write(text: string): Promise<void>;
  /**
   * As `write`, for output that has been answered before: the terminal sends no replies to it. It is drawn in the size that
   * it was made for, and then fitted.
   */
  replay(text: string, madeFor?: TerminalSize): Promise<void>;
  /**
   * Puts whole lines above those of the last replayed screen, as far as there is room for them. What is seen and selected
   * stays as it is.
   */
  putAbove(text: string, madeFor: TerminalSize): Promise<void>;
  /** Focus raises the on-screen keyboard, blur lowers it. */
  focus(): Promise<void>;
  blur(): Promise<void>;
  /** Reads the clipboard and hands its text to `onInput`. */
  paste(): Promise<void>;
  clearSelection(): Promise<void>;
  /** Shows the newest lines and whatever comes, as typing does. It ends a selection. */
  followOutput(): Promise<void>;
  /** The cursor's line, up to the cursor. */
  textBeforeCursor(): Promise<string>;
  /** An editor or pager, say, which takes what is typed for keys of its own. */
  hasFullScreenProgram(): Promise<boolean>;
  /** Each modifier applies to the next typed key only. */
  setControlModifier(on: boolean): Promise<void>;
  setShiftModifier(on: boolean): Promise<void>;
  /** Alt. */
  setMetaModifier(on: boolean): Promise<void>;
}

// What the app and the editor's page say to each other over the port that the app hands to the page.

import type { EditorLanguage } from '#sftp/editor/detect-sftp-code-language.ts';

/** What the app asks of the page. Each call is answered, also when it fails. */
export interface EditorCalls {
  /** Shows another file. Nothing of the one before can be undone or seen any more. Plain: without colours and marks. */
  resetValue(text: string, language: EditorLanguage | null, isPlain: boolean): Promise<void>;
  /** Changes the text as if it had been typed, and goes to the end of what is new. */
  setValue(text: string): void;
  /** The file's text with its own line endings. */
  getValue(): string;
  /** Back to the text that was loaded; this can be undone. */
  revert(): void;
  historyUndo(): void;
  historyRedo(): void;
  openSearch(): void;
  setWordWrap(on: boolean): void;
  setEditable(on: boolean): void;
  setTheme(theme: 'light' | 'dark'): void;
  setTexts(texts: EditorTexts): void;
  /** Shows that the page isn't busy. */
  answer(): void;
}

export interface EditorEvents {
  /** Something was typed, undone or loaded. */
  contentChange: EditorState;
  /** The keys for saving were pressed. */
  save: null;
  error: string;
}

export interface EditorState {
  /** Whether the text differs from the one that was loaded. */
  isDirty: boolean;
  /** How many steps can be undone and redone. */
  undo: number;
  redo: number;
  lines: number;
  characters: number;
}

export const editorTextNames = [
  'field',
  'wayOut',
  'find',
  'next',
  'previous',
  'matchCase',
  'regexp',
  'byWord',
  'replace',
  'replaceOne',
  'replaceAll',
  'close',
] as const;

export type EditorTexts = Record<(typeof editorTextNames)[number], string>;

export type EditorMessage =
  | { call: number; name: keyof EditorCalls; args: unknown[] }
  | { answer: number; value?: unknown; error?: string }
  | { [Name in keyof EditorEvents]: { event: Name; data: EditorEvents[Name] } }[keyof EditorEvents];

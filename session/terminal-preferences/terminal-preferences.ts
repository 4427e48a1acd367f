import { asPlainRecord } from '#contract/plain-record.ts';
import { type TerminalViewProperties, terminalFontSize } from '#contract/terminal-view.ts';
import {
  numberIn,
  oneOf,
  readText,
  readTrimmedText,
  recordReader,
  wholeNumberIn,
} from '#core/record-reader.ts';
import { sharedState } from '#platform/shared-state.ts';
import {
  normalizeTerminalKeywordHighlightSettings,
  type TerminalKeywordHighlightSettings,
} from '#session/keyword-highlight/keyword-highlight-settings.ts';
import { normalizeTerminalFontFamily } from '#session/terminal-fonts/terminal-font-options.ts';

export interface TerminalPreferences
  extends PreferencesElsewhere,
    Omit<TerminalViewProperties, 'shown' | 'editable' | 'label' | 'description' | 'theme'> {
  darkThemeId: string;
  autoDetectOS: boolean;
  showLatency: boolean;
  autoReconnect: boolean;
  maxSessionHistories: number;
  keywordHighlight: TerminalKeywordHighlightSettings;
}

/** Kept and synced for other clients, which have more of a desktop. */
export interface PreferencesElsewhere {
  lightThemeId: string;
  copyOnSelect: boolean;
  copySuccessFeedback: boolean;
  rightClickAction: 'menu' | 'paste' | 'none';
  showTabNumbers: boolean;
  confirmBeforeCloseTab: boolean;
  macOptionIsMeta: boolean;
  localTerminalPath: string;
  localTerminalWorkDir: string;
  recording: boolean;
}

/** Stay on this device; sync leaves them out of what it sends, and keeps them when it receives. */
export const deviceLocalTerminalPreferences = [
  'fontFamily',
  'fontSize',
  'lineHeight',
  'localTerminalPath',
  'localTerminalWorkDir',
] as const satisfies (keyof TerminalPreferences)[];

/** Two devices may disagree on them. */
export type SharedTerminalPreference = Exclude<
  keyof TerminalPreferences,
  keyof PreferencesElsewhere | (typeof deviceLocalTerminalPreferences)[number]
>;

/** As they were after the last change on this device. Null until there is one; after a sync they may be older. */
export const savedTerminalPreferences = sharedState<TerminalPreferences | null>('terminal/preferences', null);

const readPreferences = recordReader<TerminalPreferences>({
  darkThemeId: themeId('velmora-dark'),
  lightThemeId: themeId('velmora-light'),
  fontFamily: normalizeTerminalFontFamily,
  fontSize: wholeNumberIn(terminalFontSize, 13),
  lineHeight: numberIn({ min: 1, max: 2 }, 1.25),
  scrollback: wholeNumberIn({ min: 500, max: 50_000 }, 1000),
  cursorStyle: oneOf(['block', 'underline', 'bar']),
  cursorBlink: flag(true),
  copyOnSelect: flag(false),
  autoDetectOS: flag(true),
  copySuccessFeedback: flag(true),
  rightClickAction: oneOf(['menu', 'paste', 'none']),
  showTabNumbers: flag(false),
  showLatency: flag(true),
  confirmBeforeCloseTab: flag(false),
  autoReconnect: flag(true),
  macOptionIsMeta: flag(false),
  localTerminalPath: readText,
  localTerminalWorkDir: readTrimmedText,
  recording: flag(false),
  maxSessionHistories: wholeNumberIn({ min: 10, max: 10_000 }, 200),
  keywordHighlight: normalizeTerminalKeywordHighlightSettings,
});

/** Every field, whatever was stored. */
export function normalizeTerminalPreferences(value: unknown): TerminalPreferences {
  const stored = asPlainRecord(value);
  // An earlier form of the setting.
  const rightClickAction = stored.rightClickAction ?? (stored.rightClickPaste === true ? 'paste' : 'menu');
  return readPreferences({ ...stored, rightClickAction });
}

export const defaultTerminalPreferences = normalizeTerminalPreferences({});

function themeId(standard: string) {
  return (value: unknown) => (readTrimmedText(value) ? readText(value) : standard);
}

function flag(standard: boolean) {
  return (value: unknown) => (typeof value === 'boolean' ? value : standard);
}

import type { DatabaseHandle } from '#contract/platform/database.ts';
import { type TerminalFontId, terminalFontSize } from '#contract/terminal-view.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { localDataMutation, notSynced } from '#core/local-data/local-data-mutation.ts';
import { mergeEdit } from '#core/local-data/merge-edit.ts';
import { readSharedSettings, writeSharedSettings } from '#core/local-data/shared-settings.ts';
import { asPlainRecord } from '#core/plain-record.ts';
import {
  numberIn,
  oneOf,
  readText,
  readTrimmedText,
  recordReader,
  wholeNumberIn,
} from '#core/record-reader.ts';
import { createSignal } from '#core/signal.ts';
import {
  normalizeTerminalKeywordHighlightSettings,
  type TerminalKeywordHighlightSettings,
} from '#session/keyword-highlight/keyword-highlight-settings.ts';
import { normalizeTerminalFontFamily } from '#session/terminal-fonts/terminal-font-options.ts';

/** Those without a comment of their own are used here; "other clients" have more of a desktop. */
export interface TerminalPreferences {
  darkThemeId: string;
  /** For other clients. */
  lightThemeId: string;
  fontFamily: TerminalFontId;
  fontSize: number;
  /** Factor. */
  lineHeight: number;
  /** Lines above the screen. */
  scrollback: number;
  cursorStyle: 'block' | 'underline' | 'bar';
  cursorBlink: boolean;
  /** For other clients. */
  copyOnSelect: boolean;
  autoDetectOS: boolean;
  /** For other clients, as the next two. */
  copySuccessFeedback: boolean;
  rightClickAction: 'menu' | 'paste' | 'none';
  showTabNumbers: boolean;
  showLatency: boolean;
  /** For other clients. */
  confirmBeforeCloseTab: boolean;
  autoReconnect: boolean;
  /** For other clients, as the next three. */
  macOptionIsMeta: boolean;
  localTerminalPath: string;
  localTerminalWorkDir: string;
  recording: boolean;
  maxSessionHistories: number;
  keywordHighlight: TerminalKeywordHighlightSettings;
}

/** Stay on this device; sync leaves them out of what it sends, and keeps them when it receives. */
const deviceLocalTerminalPreferences = [
  'fontFamily',
  'fontSize',
  'lineHeight',
  'localTerminalPath',
  'localTerminalWorkDir',
] as const satisfies (keyof TerminalPreferences)[];

const preferencesSaved = createSignal<TerminalPreferences>();

export const subscribeTerminalPreferences = preferencesSaved.listen;

export async function getTerminalPreferences(): Promise<TerminalPreferences> {
  return normalizeTerminalPreferences((await readSharedSettings(await openVelmoraDatabase())).terminal);
}

/**
 * Writes the given fields alone, so that nothing that another screen or sync has changed meanwhile is undone. For
 * `opened` see `mergeEdit`.
 */
export const saveTerminalPreferences = (
  change: Partial<TerminalPreferences>,
  opened?: Partial<TerminalPreferences>,
): Promise<TerminalPreferences> => updateTerminalPreferences((stored) => mergeEdit(stored, opened, change));

/** As `saveTerminalPreferences`, for a change that depends on what is stored. */
export async function updateTerminalPreferences(decide: PreferenceChange): Promise<TerminalPreferences> {
  const preferences = await changePreferences(decide);
  preferencesSaved.emit(preferences);
  return preferences;
}

type PreferenceChange = (earlier: TerminalPreferences) => Partial<TerminalPreferences>;

const changePreferences = localDataMutation(async (handle: DatabaseHandle, decide: PreferenceChange) => {
  const stored = asPlainRecord((await readSharedSettings(handle)).terminal);
  const before = normalizeTerminalPreferences(stored);
  const change = decide(before);
  if (Object.keys(change).length === 0) return notSynced(before);
  const after = normalizeTerminalPreferences({ ...stored, ...change });
  const changed = Object.keys(change) as (keyof TerminalPreferences)[];
  const terminal = { ...stored, ...Object.fromEntries(changed.map((field) => [field, after[field]])) };
  await writeSharedSettings(handle, 'terminal', terminal);
  const isSynced = changed.some(
    (field) =>
      !(deviceLocalTerminalPreferences as string[]).includes(field) &&
      JSON.stringify(before[field]) !== JSON.stringify(after[field]),
  );
  return isSynced ? after : notSynced(after);
});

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

import { asPlainRecord } from '#contract/plain-record.ts';
import type { XtermTheme } from '#contract/terminal-view.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { defaultTerminalTheme } from '#session/default-terminal-theme.ts';
import type { TerminalThemePreset } from './terminal-theme.ts';

/** The newest first. */
export async function listSyncedTerminalThemePresets(): Promise<TerminalThemePreset[]> {
  const database = await openVelmoraDatabase();
  const rows = await database.all<{ payload: string }>(
    'SELECT payload FROM terminal_themes ORDER BY updatedAt DESC',
  );
  return rows.flatMap(({ payload }) => readSyncedTheme(payload) ?? []);
}

/** Null for a light theme, and for what is no theme: one damaged theme must not take away the others. */
function readSyncedTheme(payload: string): TerminalThemePreset | null {
  const { id, name, type, value } = parse(payload);
  if (type !== 'dark' || typeof id !== 'string') return null;
  const title = typeof name === 'string' ? name : id;
  return { id, name: title, type, dark: true, value: coerceXtermTheme(value), custom: true };
}

function parse(payload: string): Record<string, unknown> {
  try {
    return asPlainRecord(JSON.parse(payload));
  } catch {
    return {};
  }
}

/** Colours that are missing, or that a terminal could not read, are those of the default theme. */
function coerceXtermTheme(value: unknown): XtermTheme {
  const colors = Object.entries(asPlainRecord(value)).filter(
    ([, color]) => typeof color === 'string' && /^#(?:[\da-f]{6}|[\da-f]{8})$/i.test(color),
  );
  return { ...defaultTerminalTheme, ...Object.fromEntries(colors) };
}

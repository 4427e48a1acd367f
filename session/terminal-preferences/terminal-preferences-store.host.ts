import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { readSharedSettings } from '#core/local-data/shared-settings.ts';
import { normalizeTerminalPreferences, type TerminalPreferences } from './terminal-preferences.ts';
import { updateTerminalPreferences } from './update-terminal-preferences.ts';

export async function getTerminalPreferences(): Promise<TerminalPreferences> {
  return normalizeTerminalPreferences((await readSharedSettings(await openVelmoraDatabase())).terminal);
}

/** Writes the given fields alone, so that nothing that another screen or sync has changed meanwhile is undone. */
export const saveTerminalPreferences = (change: Partial<TerminalPreferences>): Promise<TerminalPreferences> =>
  updateTerminalPreferences(() => change);

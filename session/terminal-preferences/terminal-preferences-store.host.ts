import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import type { Opened } from '#core/local-data/edit-conflict.ts';
import { mergeEdit } from '#core/local-data/merge-edit.ts';
import { readSharedSettings } from '#core/local-data/shared-settings.ts';
import { normalizeTerminalPreferences, type TerminalPreferences } from './terminal-preferences.ts';
import { updateTerminalPreferences } from './update-terminal-preferences.ts';

export async function getTerminalPreferences(): Promise<TerminalPreferences> {
  return normalizeTerminalPreferences((await readSharedSettings(await openVelmoraDatabase())).terminal);
}

/**
 * Writes the given fields alone, so that nothing that another screen or sync has changed meanwhile is undone. For
 * `opened` see `mergeEdit`.
 */
export const saveTerminalPreferences = (
  change: Partial<TerminalPreferences>,
  opened?: Opened<Partial<TerminalPreferences>>,
): Promise<TerminalPreferences> => updateTerminalPreferences((stored) => mergeEdit(stored, opened, change));

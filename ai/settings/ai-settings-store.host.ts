import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { reportError } from '#core/errors/report-error.ts';
import { localDataMutation, notSynced } from '#core/local-data/local-data-mutation.ts';
import { readSharedSettings, writeSharedSettings } from '#core/local-data/shared-settings.ts';
import { type AISettings, normalizeAISettings } from './ai-settings.ts';
import { isUnreadable, keepUnreadable, readKey, storeAIKeys, withProfiles } from './ai-settings-record.ts';

/** With the keys. One that can't be read at the moment is empty, and stays stored until another one is entered. */
export async function getAISettings(): Promise<AISettings> {
  const database = await openVelmoraDatabase();
  const settings = normalizeAISettings((await readSharedSettings(database)).ai);
  if (settings.builtin.profiles.some(({ apiKey }) => apiKey)) await sealClearKeys().catch(reportError);
  return withProfiles(settings, (profile) =>
    readKey(database, profile).catch((error) => {
      if (!isUnreadable(error)) throw error;
      return '';
    }),
  );
}

/** An earlier version kept them in the record. While they can't be sealed they stay readable there. */
const sealClearKeys = localDataMutation(async (handle) => {
  const settings = normalizeAISettings((await readSharedSettings(handle)).ai);
  const hydrated = await withProfiles(settings, (profile) => readKey(handle, profile));
  await writeSharedSettings(handle, 'ai', await storeAIKeys(handle, hydrated));
  return notSynced(undefined);
});

/** Takes the keys too: an empty one removes what is stored. */
export const saveAISettings = localDataMutation(async (handle, changed: AISettings): Promise<AISettings> => {
  const settings = normalizeAISettings(changed);
  await writeSharedSettings(handle, 'ai', await storeAIKeys(handle, settings, keepUnreadable));
  return settings;
});

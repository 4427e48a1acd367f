import type { DatabaseHandle } from '#contract/platform/database.ts';
import { isUnreadable } from '#core/database/unreadable-secret.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import type { Opened } from '#core/local-data/edit-conflict.ts';
import { localDataMutation } from '#core/local-data/local-data-mutation.ts';
import { mergeEdit } from '#core/local-data/merge-edit.ts';
import { readSharedSettings, writeSharedSettings } from '#core/local-data/shared-settings.ts';
import { type AISettings, normalizeAISettings } from './ai-settings.ts';
import { keepUnreadable, readKey, storeAIKeys, withProfiles } from './ai-settings-record.ts';

/** With the keys. One that can't be read at the moment is empty, and stays stored until another one is entered. */
export async function getAISettings(): Promise<AISettings> {
  const database = await openVelmoraDatabase();
  return withReadableKeys(database, normalizeAISettings((await readSharedSettings(database)).ai));
}

const withReadableKeys = (handle: DatabaseHandle, settings: AISettings): Promise<AISettings> =>
  withProfiles(settings, (profile) =>
    readKey(handle, profile).catch((error) => {
      if (!isUnreadable(error)) throw error;
      return '';
    }),
  );

/** Takes the keys too: an empty one removes what is stored. For `opened` see `mergeEdit`. */
export const storeAISettings = localDataMutation(
  async (handle, changed: AISettings, opened?: Opened<AISettings>): Promise<AISettings> => {
    const stored = normalizeAISettings((await readSharedSettings(handle)).ai);
    const current = opened ? await withReadableKeys(handle, stored) : null;
    const settings = normalizeAISettings({ ...stored, ...mergeEdit(current, opened, changed) });
    await writeSharedSettings(handle, 'ai', await storeAIKeys(handle, settings, keepUnreadable));
    return settings;
  },
);

import { asPlainRecord } from '#contract/plain-record.ts';
import type { SyncData } from '#contract/ssh/sync-data.ts';
import { localDataMutation } from '#core/local-data/local-data-mutation.ts';
import {
  readSharedSettings,
  type SharedSettingsPart,
  writeSharedSettings,
} from '#core/local-data/shared-settings.ts';
import { fillInSettings } from './fill-in-settings.ts';

/**
 * Who puts his library in the place of another has chosen all of its settings. Where he had never touched them they are
 * defaults from now on: else other devices would bring back those that were replaced.
 */
export const chooseDefaults = localDataMutation(async (handle, replaced: SyncData): Promise<void> => {
  const stored = await readSharedSettings(handle);
  const [, , { settings }] = fillInSettings(replaced, replaced, { settings: null });
  for (const [name, part] of Object.entries(settings ?? {}))
    await writeSharedSettings(handle, name as SharedSettingsPart, {
      ...asPlainRecord(part),
      ...asPlainRecord(stored[name]),
    });
});

import type { DatabaseHandle } from '#contract/platform/database.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { localDataMutation, notSynced } from '#core/local-data/local-data-mutation.ts';
import { readSharedSettings, writeSharedSettings } from '#core/local-data/shared-settings.ts';
import {
  type AppearanceSettings,
  type AppLanguage,
  type AppMode,
  normalizeAppAppearanceSettings,
} from './appearance.ts';

export async function getAppAppearanceSettings(): Promise<AppearanceSettings> {
  return normalizeAppAppearanceSettings((await readSharedSettings(await openVelmoraDatabase())).appearance);
}

export const saveAppMode = localDataMutation((handle, appMode: AppMode) =>
  saveAppearance(handle, { appMode }),
);

export const saveAppLanguage = localDataMutation((handle, language: AppLanguage) =>
  saveAppearance(handle, { language }),
);

async function saveAppearance(handle: DatabaseHandle, change: Partial<AppearanceSettings>) {
  const earlier = normalizeAppAppearanceSettings((await readSharedSettings(handle)).appearance);
  const appearance = { ...earlier, ...change };
  await writeSharedSettings(handle, 'appearance', appearance);
  return appearance.language === earlier.language ? notSynced(appearance) : appearance;
}

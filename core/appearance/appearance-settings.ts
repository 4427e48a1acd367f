import { setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { markCloudSyncLocalDirty } from '#core/local-data/local-change-events.ts';
import { localDataMutation } from '#core/local-data/local-data-queue.ts';
import { readSharedSettings, sharedSettingsKey } from '#core/local-data/shared-settings.ts';
import { type AppLocale, supportedLocales } from '#core/localization/locales.ts';
import { asPlainRecord } from '#core/plain-record.ts';

export type AppMode = 'light' | 'dark' | 'system';
export type AppLanguage = AppLocale | 'system';

export interface AppearanceSettings {
  /** Stays on this device; the language is synced. */
  appMode: AppMode;
  language: AppLanguage;
  [other: string]: unknown;
}

export async function getAppAppearanceSettings(): Promise<AppearanceSettings> {
  return normalizeAppAppearanceSettings((await readSharedSettings(await openVelmoraDatabase())).appearance);
}

export const saveAppMode = localDataMutation((appMode: AppMode) => saveAppearance({ appMode }));

export const saveAppLanguage = localDataMutation((language: AppLanguage) => saveAppearance({ language }));

export const normalizeAppMode = (value: unknown): AppMode =>
  value === 'light' || value === 'dark' ? value : 'system';

export const normalizeAppLanguage = (value: unknown): AppLanguage =>
  supportedLocales.find((locale) => locale === value) ?? 'system';

/** Keeps what other versions of the app have stored beside the two. */
export function normalizeAppAppearanceSettings(value: unknown): AppearanceSettings {
  const stored = asPlainRecord(value);
  return {
    ...stored,
    appMode: normalizeAppMode(stored.appMode),
    language: normalizeAppLanguage(stored.language),
  };
}

async function saveAppearance(change: Partial<AppearanceSettings>): Promise<AppearanceSettings> {
  const database = await openVelmoraDatabase();
  const settings = await readSharedSettings(database);
  const earlier = normalizeAppAppearanceSettings(settings.appearance);
  const appearance = { ...earlier, ...change };
  await setJSONValue(database, sharedSettingsKey, { ...settings, appearance, updatedAt: Date.now() });
  if (appearance.language !== earlier.language) await markCloudSyncLocalDirty();
  return appearance;
}

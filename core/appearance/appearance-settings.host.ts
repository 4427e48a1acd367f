import type { DatabaseHandle } from '#contract/platform/database.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { localDataMutation, notSynced } from '#core/local-data/local-data-mutation.ts';
import { readSharedSettings, writeSharedSettings } from '#core/local-data/shared-settings.ts';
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

export const saveAppMode = localDataMutation((handle, appMode: AppMode) =>
  saveAppearance(handle, { appMode }),
);

export const saveAppLanguage = localDataMutation((handle, language: AppLanguage) =>
  saveAppearance(handle, { language }),
);

export const normalizeAppMode = (value: unknown): AppMode =>
  value === 'light' || value === 'dark' ? value : 'system';

export const normalizeAppLanguage = (value: unknown): AppLanguage =>
  supportedLocales.find((locale) => locale === value) ?? 'system';

/** Keeps what other versions of the app have stored beside the two. */
function normalizeAppAppearanceSettings(value: unknown): AppearanceSettings {
  const stored = asPlainRecord(value);
  return {
    ...stored,
    appMode: normalizeAppMode(stored.appMode),
    language: normalizeAppLanguage(stored.language),
  };
}

async function saveAppearance(handle: DatabaseHandle, change: Partial<AppearanceSettings>) {
  const earlier = normalizeAppAppearanceSettings((await readSharedSettings(handle)).appearance);
  const appearance = { ...earlier, ...change };
  await writeSharedSettings(handle, 'appearance', appearance);
  return appearance.language === earlier.language ? notSynced(appearance) : appearance;
}

import { asPlainRecord } from '#contract/plain-record.ts';
import { type AppLocale, supportedLocales } from '#core/localization/locales.ts';

export type AppMode = 'light' | 'dark' | 'system';
export type AppLanguage = AppLocale | 'system';

/** In which a page keeps the chosen language for its next start. */
export const languageCookie = 'velmora-language';

export interface AppearanceSettings {
  /** Stays on this device; the language is synced. */
  appMode: AppMode;
  language: AppLanguage;
  [other: string]: unknown;
}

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

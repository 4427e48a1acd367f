import { type AppLanguage, normalizeAppLanguage } from '#core/appearance/appearance.ts';

const storageKey = 'velmora-language';

/** The choice as the page last knew it, so that it starts in the right language before the database answers. */
export const rememberedLanguage = (): AppLanguage => normalizeAppLanguage(localStorage.getItem(storageKey));

export const rememberLanguage = (language: AppLanguage): void => localStorage.setItem(storageKey, language);

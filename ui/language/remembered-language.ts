import { type AppLanguage, languageCookie, normalizeAppLanguage } from '#core/appearance/appearance.ts';
import { readCookie, writeCookie } from '#ui/page-cookies.ts';

/** The choice as the page last knew it, so that it starts in the right language before the database answers. */
export const rememberedLanguage = (): AppLanguage => normalizeAppLanguage(readCookie(languageCookie));

export const rememberLanguage = (language: AppLanguage): void => writeCookie(languageCookie, language);

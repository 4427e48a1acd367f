import { type AppLanguage, normalizeAppLanguage } from '#core/appearance/appearance.ts';
import { readCookie, writeCookie } from '#ui/page-cookies.ts';

const cookieName = 'velmora-language';

/** The choice as the page last knew it, so that it starts in the right language before the database answers. */
export const rememberedLanguage = (): AppLanguage => normalizeAppLanguage(readCookie(cookieName));

export const rememberLanguage = (language: AppLanguage): void => writeCookie(cookieName, language);

import { i18n } from './i18n.ts';
import type { AppLocale } from './locales.ts';

/** The page's language, for texts that are made in the host. */
export const speakInHost = (language: AppLocale): Promise<void> => i18n.changeLanguage(language);

import { platform } from '#platform/platform.ts';

export type AppLocale = 'en-US' | 'zh-CN';

export const supportedLocales: readonly AppLocale[] = ['en-US', 'zh-CN'];

/** The language in which the app shows itself to someone who prefers `tag`. */
export function normalizeLocale(tag?: string): AppLocale {
  return tag?.toLowerCase().startsWith('zh') ? 'zh-CN' : 'en-US';
}

export function getSystemLocale(): AppLocale {
  return normalizeLocale(platform().locales.get()[0]);
}

import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';

// Null: the build has no such address, and what would lead there isn't drawn.

/** In the language of the app. */
export function privacyPolicyUrl(): string | null {
  const { websiteUrl } = platform().build;
  return websiteUrl
    ? new URL(i18n.language.startsWith('zh') ? '/zh-cn/privacy' : '/privacy', websiteUrl).href
    : null;
}

export const termsOfUseUrl = (): string | null => platform().build.termsOfUseUrl || null;

import { createContext, type ReactNode, use, useEffect, useMemo, useSyncExternalStore } from 'react';
import type { AppLanguage } from '#core/appearance/appearance.ts';
import { saveAppLanguage } from '#core/appearance/appearance-settings.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { type AppLocale, getSystemLocale } from '#core/localization/locales.ts';
import { platform } from '#platform/platform.ts';
import { useAppearanceChoice } from '#ui/theme/use-appearance-choice.ts';
import { rememberedLanguage, rememberLanguage } from './remembered-language.ts';

interface AppI18nState {
  appLanguage: AppLanguage;
  /** The language that the app shows. */
  resolvedLanguage: AppLocale;
  /** Shows the language at once; rejects, and goes back to the earlier one, when it can't be saved. */
  updateAppLanguage: (language: AppLanguage) => Promise<void>;
}

const AppI18nContext = createContext<AppI18nState | null>(null);

export function useAppI18n(): AppI18nState {
  const state = use(AppI18nContext);
  if (!state) throw new Error('useAppI18n must be used inside AppI18nProvider');
  return state;
}

export function AppI18nProvider({ children }: { children: ReactNode }) {
  const [appLanguage, updateAppLanguage] = useAppearanceChoice(storedLanguage);
  const systemLocale = useSyncExternalStore(platform().locales.listen, getSystemLocale);
  const resolvedLanguage = appLanguage === 'system' ? systemLocale : appLanguage;

  useEffect(() => rememberLanguage(appLanguage), [appLanguage]);
  useEffect(() => {
    document.documentElement.lang = resolvedLanguage;
    void i18n.changeLanguage(resolvedLanguage);
  }, [resolvedLanguage]);

  const state = useMemo(
    () => ({ appLanguage, resolvedLanguage, updateAppLanguage }),
    [appLanguage, resolvedLanguage, updateAppLanguage],
  );
  return <AppI18nContext value={state}>{children}</AppI18nContext>;
}

const storedLanguage = {
  remembered: rememberedLanguage,
  read: ({ language }: { language: AppLanguage }) => language,
  save: saveAppLanguage,
  failures: {
    load: '[i18n] failed to load app language',
    reload: '[i18n] failed to apply synced app language',
  },
};

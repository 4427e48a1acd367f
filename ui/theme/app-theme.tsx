import { createContext, type ReactNode, use, useLayoutEffect, useMemo, useSyncExternalStore } from 'react';
import type { AppMode } from '#core/appearance/appearance.ts';
import { saveAppMode } from '#core/appearance/appearance-settings.host.ts';
import { colorSystemBars, showMode, shownMode } from './shown-mode.ts';
import { useAppearanceChoice } from './use-appearance-choice.ts';

interface AppThemeState {
  appMode: AppMode;
  /** What the mode comes to now. */
  colorScheme: 'light' | 'dark';
  /** Shows the mode at once; rejects, and goes back to the earlier one, when it can't be saved. */
  updateAppMode: (mode: AppMode) => Promise<void>;
}

const AppThemeContext = createContext<AppThemeState | null>(null);

export function useAppTheme(): AppThemeState {
  const theme = use(AppThemeContext);
  if (!theme) throw new Error('useAppTheme must be used inside AppThemeProvider');
  return theme;
}

export function AppThemeProvider({ children }: { children: ReactNode }) {
  const [appMode, updateAppMode] = useAppearanceChoice(storedMode);
  const isSystemDark = useSyncExternalStore(listenToSystem, () => systemDark.matches);
  const colorScheme = appMode === 'system' ? (isSystemDark ? 'dark' : 'light') : appMode;

  useLayoutEffect(() => showMode(appMode), [appMode]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the page has another colour in each scheme.
  useLayoutEffect(colorSystemBars, [colorScheme]);

  const theme = useMemo(
    () => ({ appMode, colorScheme, updateAppMode }) as const,
    [appMode, colorScheme, updateAppMode],
  );
  return <AppThemeContext value={theme}>{children}</AppThemeContext>;
}

const storedMode = {
  remembered: shownMode,
  read: ({ appMode }: { appMode: AppMode }) => appMode,
  save: saveAppMode,
  failures: {
    load: '[appearance] failed to load app mode',
    reload: '[appearance] failed to apply synced app mode',
  },
};

const systemDark = matchMedia('(prefers-color-scheme: dark)');

function listenToSystem(listener: () => void) {
  systemDark.addEventListener('change', listener);
  return () => systemDark.removeEventListener('change', listener);
}

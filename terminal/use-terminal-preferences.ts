import { useMemo, useSyncExternalStore } from 'react';
import {
  type TerminalThemeSettings,
  terminalThemeSettings,
} from '#session/terminal-preferences/terminal-theme-settings.ts';
import { browserLettering } from './browser-lettering.ts';

/** The preferences with the themes and fonts to choose from, always as they were saved last. */
export function useTerminalThemeSettings(): TerminalThemeSettings {
  const settings = useSyncExternalStore(terminalThemeSettings.listen, terminalThemeSettings.get);
  const lettering = useSyncExternalStore(browserLettering.listen, browserLettering.get);
  return useMemo(
    () => ({ ...settings, preferences: { ...settings.preferences, ...lettering } }),
    [settings, lettering],
  );
}

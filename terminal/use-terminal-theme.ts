import { useMemo } from 'react';
import {
  resolveTerminalThemePreset,
  type TerminalResolvedTheme,
  toTerminalResolvedTheme,
} from '#session/terminal-preferences/terminal-theme.ts';
import { useTerminalThemeSettings } from './use-terminal-preferences.ts';

/** The colours of the chosen theme. */
export function useResolvedTerminalTheme(): TerminalResolvedTheme {
  const { presets, preferences } = useTerminalThemeSettings();
  const { darkThemeId } = preferences;
  return useMemo(
    () => toTerminalResolvedTheme(resolveTerminalThemePreset(presets, darkThemeId)),
    [presets, darkThemeId],
  );
}

import { useSyncExternalStore } from 'react';
import {
  type TerminalThemeSettings,
  terminalThemeSettings,
} from '#session/terminal-preferences/terminal-theme-settings.ts';

/** The preferences with the themes and fonts to choose from, always as they were saved last. */
export const useTerminalThemeSettings = (): TerminalThemeSettings =>
  useSyncExternalStore(terminalThemeSettings.listen, terminalThemeSettings.get);

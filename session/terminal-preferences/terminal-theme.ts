import type { XtermTheme } from '#contract/terminal-view.ts';
import { builtInTerminalThemes } from './built-in-terminal-themes.ts';
import { listSyncedTerminalThemePresets } from './synced-terminal-themes.host.ts';

export interface TerminalThemePreset {
  id: string;
  name: string;
  type: 'dark';
  dark: true;
  value: XtermTheme;
  /** Came by sync. */
  custom?: true;
}

/** What a screen around a terminal paints itself with. */
export interface TerminalResolvedTheme {
  colorScheme: 'dark' | 'light';
  terminal: XtermTheme;
}

/** The user's own themes come first, so that one of them can replace a built-in theme of the same id. */
export async function listTerminalThemePresets(): Promise<TerminalThemePreset[]> {
  return [...(await listSyncedTerminalThemePresets()), ...builtInTerminalThemes];
}

export function resolveTerminalThemePreset(
  presets: readonly TerminalThemePreset[],
  id: string,
): TerminalThemePreset {
  const find = (wanted: string) => presets.find((preset) => preset.id === wanted);
  return find(id) ?? find('velmora-dark') ?? (builtInTerminalThemes[0] as TerminalThemePreset);
}

export const toTerminalResolvedTheme = ({ dark, value }: TerminalThemePreset): TerminalResolvedTheme => ({
  colorScheme: dark ? 'dark' : 'light',
  terminal: value,
});

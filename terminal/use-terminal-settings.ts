import { startTransition, useOptimistic } from 'react';
import { shownLive } from '#core/local-data/edit-conflict.ts';
import type { TerminalPreferences } from '#session/terminal-preferences/terminal-preferences.ts';
import { saveTerminalPreferences } from '#session/terminal-preferences/terminal-preferences-store.host.ts';
import { terminalThemeSettings } from '#session/terminal-preferences/terminal-theme-settings.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { saveBrowserLettering } from './browser-lettering.ts';
import { useTerminalThemeSettings } from './use-terminal-preferences.ts';

/**
 * What the open terminals show, to be edited. `library` tells whether it has been read; `failureTitle` stands above
 * the reason when a change can't be saved.
 */
export function useTerminalSettings(failureTitle: string) {
  const library = useLibraryData(terminalThemeSettings.load);
  const { preferences: stored, ...lists } = useTerminalThemeSettings();
  const [preferences, show] = useOptimistic(stored, merge);

  /** Shows at once and is saved behind it; a failed save takes it back. */
  const update = (change: Partial<TerminalPreferences>, opened = preferences): void =>
    startTransition(async () => {
      show(change);
      try {
        const others = saveBrowserLettering(change);
        if (Object.keys(others).length) await saveTerminalPreferences(others, shownLive(opened));
      } catch (error) {
        void showOperationError(failureTitle, error);
      }
    });

  return { library, preferences, ...lists, update };
}

const merge = (stored: TerminalPreferences, change: Partial<TerminalPreferences>): TerminalPreferences => ({
  ...stored,
  ...change,
});

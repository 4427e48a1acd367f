import type { Unlisten } from '#contract/listen.ts';
import { reportError } from '#core/errors/report-error.ts';
import { subscribeCloudSyncDataApplied } from '#core/local-data/local-change-events.ts';
import { createObserved } from '#platform/observed.ts';
import { platform } from '#platform/platform.ts';
import { customFontsChanged } from '#session/terminal-fonts/custom-font-changes.ts';
import {
  type CustomTerminalFont,
  listCustomTerminalFonts,
} from '#session/terminal-fonts/custom-terminal-fonts.host.ts';
import { isCustomTerminalFontFamily } from '#session/terminal-fonts/terminal-font-options.ts';
import { builtInTerminalThemes } from './built-in-terminal-themes.ts';
import {
  defaultTerminalPreferences,
  savedTerminalPreferences,
  type TerminalPreferences,
} from './terminal-preferences.ts';
import { getTerminalPreferences } from './terminal-preferences-store.host.ts';
import { listTerminalThemePresets, type TerminalThemePreset } from './terminal-theme.ts';

export interface TerminalThemeSettings {
  preferences: TerminalPreferences;
  presets: readonly TerminalThemePreset[];
  customFonts: readonly CustomTerminalFont[];
}

const settings = createObserved<TerminalThemeSettings>({
  preferences: defaultTerminalPreferences,
  presets: builtInTerminalThemes,
  customFonts: [],
});
let isFollowing = false;
let lastLoad = 0;

/** One for all screens: whatever one of them saves, a terminal below it shows. Read from the first listener on. */
export const terminalThemeSettings = {
  get: settings.get,
  listen(listener: () => void): Unlisten {
    if (!isFollowing) {
      isFollowing = true;
      savedTerminalPreferences.listen((saved) => saved && showSaved(saved));
      customFontsChanged.listen(reload);
      subscribeCloudSyncDataApplied(reload);
      reload();
    }
    return settings.listen(listener);
  },
  /** For a screen that must not show anything before it has been read. */
  async load(): Promise<TerminalThemeSettings> {
    const load = ++lastLoad;
    const loaded = await loadTerminalThemeSettings();
    if (load === lastLoad) settings.set(loaded);
    return loaded;
  },
};

const reload = () => void terminalThemeSettings.load().catch(reportError);

/** At once, unless a font has to be loaded first. */
function showSaved(preferences: TerminalPreferences): void {
  const current = settings.get();
  if (preferences.fontFamily === current.preferences.fontFamily) settings.set({ ...current, preferences });
  reload();
}

async function loadTerminalThemeSettings(): Promise<TerminalThemeSettings> {
  const [preferences, presets, customFonts] = await Promise.all([
    getTerminalPreferences(),
    listTerminalThemePresets(),
    listCustomTerminalFonts(),
  ]);
  const font = customFonts.find(({ id }) => id === preferences.fontFamily);
  if (font) await registerFont(font);
  const isMissing = isCustomTerminalFontFamily(preferences.fontFamily) && !font;
  const { fontFamily } = isMissing ? defaultTerminalPreferences : preferences;
  return { preferences: { ...preferences, fontFamily }, presets, customFonts };
}

/** The terminal finds the font under its id. */
async function registerFont({ id, fileUri }: CustomTerminalFont): Promise<void> {
  const { fonts } = platform();
  // A font that can't be loaded leaves the system's one.
  if (!fonts.has(id)) await fonts.register(id, fileUri).catch(reportError);
}

/*
 * Loads the built-in and custom fonts in the page and gives back a lookup from font id to CSS
 * family.
 */
import { useEffect, useState } from 'react';
import type { TerminalFontId } from '#contract/terminal-view.ts';
import { builtInFonts } from '#modules/velmora-terminal/built-in-fonts.ts';
import { platform } from '#platform/platform.ts';
import type { CustomTerminalFont } from '#session/terminal-fonts/custom-terminal-fonts.host.ts';

/** Finds the CSS family in which a font shows itself; undefined while it isn't loaded. */
export function useTerminalFontPreviews(
  customFonts: readonly CustomTerminalFont[],
): (id: TerminalFontId) => string | undefined {
  // The value is never read. A new object differs from the last one, so setting it forces a
  // redraw.
  const [, drawAgain] = useState({});

  useEffect(() => {
    const { fonts } = platform();
    const missing = customFonts.filter(({ id }) => !fonts.has(id));
    Promise.all([
      ...Object.values(builtInFonts).map((font) => font?.define()),
      ...missing.map(({ id, fileUri }) => fonts.register(id, fileUri)),
    ])
      .catch((error) => console.error('[TerminalFonts] Failed to load font previews', error))
      .finally(() => drawAgain({}));
  }, [customFonts]);

  return (id) => {
    // The id doubles as the family name; quotes keep it valid CSS, as in "custom:a", monospace.
    const family = builtInFonts[id]?.family ?? (platform().fonts.has(id) && JSON.stringify(id));
    return family ? `${family}, monospace` : undefined;
  };
}

import type { TerminalFontId } from '#contract/terminal-view.ts';
import { builtInFonts } from './built-in-fonts.ts';

/** For the terminal's options. An imported font is known to the page under its id. */
export const terminalFontFamily = (id: TerminalFontId): string =>
  `${builtInFonts[id]?.family ?? JSON.stringify(id)}, monospace`;

/** Cells are measured with the font that is there at that moment, so it has to come first. */
export async function loadTerminalFont(id: TerminalFontId): Promise<void> {
  // A font that can't be loaded leaves its stand-in, which is still a terminal.
  await builtInFonts[id]?.define().catch(() => {});
  const family = terminalFontFamily(id);
  await Promise.allSettled(['', 'bold '].map((weight) => document.fonts.load(`${weight}16px ${family}`)));
}

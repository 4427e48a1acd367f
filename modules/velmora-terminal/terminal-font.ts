import type { TerminalFontId } from '../../contract/terminal-view.ts';
import { builtInFonts } from './built-in-fonts.ts';

/** For the terminal's options. Fonts of the user are known to the page under their ids. */
export function terminalFontFamily(id: TerminalFontId): string {
  return `${builtInFonts[id]?.family ?? JSON.stringify(id)}, monospace`;
}

/** Cells are measured with the font that is there at that moment, so it has to come first. */
export async function loadTerminalFont(id: TerminalFontId): Promise<void> {
  const family = terminalFontFamily(id);
  // A font that can't be loaded leaves its stand-in, which is still a terminal.
  await builtInFonts[id]?.define().catch(() => {});
  await Promise.allSettled(['', 'bold '].map((weight) => document.fonts.load(`${weight}16px ${family}`)));
}

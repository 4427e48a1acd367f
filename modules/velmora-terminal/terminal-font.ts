import '@fontsource-variable/jetbrains-mono/wght.css';
import type { TerminalFontId } from '../../contract/terminal-view.ts';

const jetBrainsMono = '"JetBrains Mono Variable"';

/** Fonts without an entry are not part of the build yet; the default one stands in for them. */
const families: Partial<Record<TerminalFontId, string>> = {
  'builtin:jetbrains-mono': jetBrainsMono,
  'system:monospace': 'ui-monospace',
};

/** For the terminal's options. */
export function terminalFontFamily(id: TerminalFontId): string {
  return `${families[id] ?? jetBrainsMono}, monospace`;
}

/** Cells are measured with the font that is there at that moment, so it has to come first. */
export async function loadTerminalFont(id: TerminalFontId): Promise<void> {
  const family = terminalFontFamily(id);
  // A font that can't be loaded leaves its stand-in, which is still a terminal.
  await Promise.allSettled(['', 'bold '].map((weight) => document.fonts.load(`${weight}16px ${family}`)));
}

import type { TerminalFontId } from '#contract/terminal-view.ts';

interface BuiltInFont {
  /** In CSS. */
  family: string;
  /** Makes the family known; the browser fetches its files when they are used. */
  define(): Promise<unknown>;
}

const defineDejaVu = () =>
  Promise.all([import('@fontsource/dejavu-mono/400.css'), import('@fontsource/dejavu-mono/700.css')]);

export const builtInFonts: Partial<Record<TerminalFontId, BuiltInFont>> = {
  // Meslo itself is in no package. Both descend from the same font and have the same widths.
  'builtin:meslo': {
    family: '"DejaVu Mono", "Terminal Symbols"',
    define: () => Promise.all([defineDejaVu(), import('./terminal-symbols.css')]),
  },
  'builtin:dejavu-sans-mono': { family: '"DejaVu Mono"', define: defineDejaVu },
  'builtin:ubuntu-mono': {
    family: '"Ubuntu Mono"',
    define: () =>
      Promise.all([import('@fontsource/ubuntu-mono/400.css'), import('@fontsource/ubuntu-mono/700.css')]),
  },
  'builtin:cascadia-code': {
    family: '"Cascadia Code Variable"',
    define: () => import('@fontsource-variable/cascadia-code/wght.css'),
  },
  'builtin:jetbrains-mono': {
    family: '"JetBrains Mono Variable"',
    define: () => import('@fontsource-variable/jetbrains-mono/wght.css'),
  },
  'builtin:fira-code': {
    family: '"Fira Code Variable"',
    define: () => import('@fontsource-variable/fira-code/wght.css'),
  },
  'system:monospace': { family: 'ui-monospace', define: async () => {} },
};

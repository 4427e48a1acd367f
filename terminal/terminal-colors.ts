import type { CSSProperties } from 'react';
import { readableColor, tint } from '#modules/velmora-terminal/readable-color.ts';
import type { TerminalResolvedTheme } from '#session/terminal-preferences/terminal-theme.ts';

/**
 * The app's colours made out of the terminal's: every control below this style fits the chosen theme. Not every theme has
 * colours that can be read, so texts and filled buttons take the nearest ones that can.
 */
export function terminalColors({ colorScheme, terminal }: TerminalResolvedTheme): CSSProperties {
  const { background, foreground, cursor, brightRed } = terminal;
  const shade = (share: number) => tint(foreground, share, background);
  const raised = shade(0.13);
  const text = readableColor(foreground, raised);
  const accent = readableColor(cursor, raised);
  const danger = readableColor(brightRed, raised);
  const muted = readableColor(shade(0.72), raised);
  const colors: Record<`--${string}`, string> = {
    '--background': background,
    '--background-strong': shade(0.04),
    '--surface': shade(0.09),
    '--surface-raised': raised,
    '--surface-pressed': shade(0.2),
    '--color': text,
    '--color-muted': muted,
    '--muted-text': muted,
    '--color-subtle': shade(0.55),
    '--border-color': shade(0.18),
    '--border-strong': shade(0.3),
    '--separator-color': shade(0.12),
    '--accent': accent,
    '--accent-text': accent,
    '--accent-fill': accent,
    '--accent-fill-pressed': tint(accent, 0.82, background),
    '--accent-soft': tint(accent, 0.12, background),
    '--danger': danger,
    '--danger-text': danger,
    '--danger-soft': tint(danger, 0.12, background),
    '--blue-text': readableColor('#60a5fa', raised),
    '--orange-text': readableColor('#fb923c', raised),
    '--text-on-fill': background,
  };
  return { colorScheme, color: text, ...colors };
}

import type { CSSProperties } from 'react';
import type { TerminalResolvedTheme } from '#session/terminal-preferences/terminal-theme.ts';

/** The app's colours made out of the terminal's: every control below this style fits the chosen theme. */
export function terminalColors({ colorScheme, terminal }: TerminalResolvedTheme): CSSProperties {
  const { background, foreground, cursor, brightRed } = terminal;
  const tint = (color: string, percent: number) => `color-mix(in srgb, ${color} ${percent}%, ${background})`;
  const colors: Record<`--${string}`, string> = {
    '--background': background,
    '--background-strong': tint(foreground, 4),
    '--surface': tint(foreground, 9),
    '--surface-raised': tint(foreground, 13),
    '--surface-pressed': tint(foreground, 20),
    '--color': foreground,
    '--color-muted': tint(foreground, 72),
    '--muted-text': tint(foreground, 72),
    '--color-subtle': tint(foreground, 55),
    '--border-color': tint(foreground, 18),
    '--border-strong': tint(foreground, 30),
    '--separator-color': tint(foreground, 12),
    '--accent': cursor,
    '--accent-text': cursor,
    '--accent-fill': cursor,
    '--accent-fill-pressed': tint(cursor, 82),
    '--accent-soft': tint(cursor, 14),
    '--danger': brightRed,
    '--danger-text': brightRed,
    '--danger-soft': tint(brightRed, 14),
    '--text-on-fill': background,
  };
  return { colorScheme, color: foreground, ...colors };
}

import { expect, test } from 'vitest';
import { contrast } from '#modules/velmora-terminal/readable-color.ts';
import { builtInTerminalThemes } from '#session/terminal-preferences/built-in-terminal-themes.ts';
import { toTerminalResolvedTheme } from '#session/terminal-preferences/terminal-theme.ts';
import { terminalColors } from './terminal-colors.ts';

const readOn: [text: string, grounds: string[]][] = [
  ['--color', ['--background', '--surface', '--surface-raised']],
  ['--muted-text', ['--background', '--surface', '--surface-raised']],
  ['--accent-text', ['--background', '--surface', '--accent-soft']],
  ['--danger-text', ['--background', '--surface', '--danger-soft']],
  ['--blue-text', ['--background', '--surface', '--surface-raised']],
  ['--orange-text', ['--background', '--surface', '--surface-raised']],
  ['--text-on-fill', ['--accent-fill', '--danger']],
];

test.each(builtInTerminalThemes)('all texts around a terminal can be read: $name', (theme) => {
  const colors = terminalColors(toTerminalResolvedTheme(theme)) as Record<string, string>;
  for (const [text, grounds] of readOn) {
    for (const ground of grounds) {
      const found = contrast(colors[text] as string, colors[ground] as string);
      expect.soft(found, `${text} on ${ground}`).toBeGreaterThanOrEqual(4.5);
    }
  }
});

test('contrast is measured as accessible pages need it', () => {
  expect(contrast('#000000', '#ffffff')).toBe(21);
  expect(contrast('#777777', '#ffffff')).toBeCloseTo(4.48, 2);
});

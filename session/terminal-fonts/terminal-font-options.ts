/*
 * Turns whatever was stored as a terminal font into a usable id, and an id into a name to show.
 * Custom ids pass by their form alone, without a check that the font exists; anything else must be
 * a key of `labels` or an earlier name, or it becomes the fallback. Labels are looked up after the
 * same normalisation, so an unknown value gets the fallback's name.
 */
import type { TerminalFontId } from '#contract/terminal-view.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { CustomTerminalFont } from './custom-terminal-fonts.host.ts';

export const CUSTOM_TERMINAL_FONT_PREFIX = 'custom:';

const fallback: TerminalFontId = 'builtin:meslo';

const labels: Record<Exclude<TerminalFontId, `custom:${string}`>, string | null> = {
  'builtin:meslo': 'Meslo Nerd Font Mono',
  'builtin:dejavu-sans-mono': 'DejaVu Sans Mono',
  'builtin:ubuntu-mono': 'Ubuntu Mono',
  'builtin:cascadia-code': 'Cascadia Code',
  'builtin:jetbrains-mono': 'JetBrains Mono',
  'builtin:fira-code': 'Fira Code',
  // The only one whose name depends on the language.
  'system:monospace': null,
};

/**
 * The table's keys are the list of ids, so a font added to `labels` is accepted and offered at
 * once, in that order.
 */
const ids = Object.keys(labels) as (keyof typeof labels)[];

const earlierNames: Record<string, TerminalFontId> = {
  monospace: 'system:monospace',
  'MesloLGS Nerd Font Mono': 'builtin:meslo',
};

/** The fonts that are always there, in the current language. */
export const terminalFontOptions = (): { value: TerminalFontId; label: string }[] =>
  ids.map((value) => ({ value, label: terminalFontLabel(value) }));

export const isCustomTerminalFontFamily = (value: unknown): value is `custom:${string}` =>
  typeof value === 'string' &&
  value.startsWith(CUSTOM_TERMINAL_FONT_PREFIX) &&
  value.length > CUSTOM_TERMINAL_FONT_PREFIX.length;

export function normalizeTerminalFontFamily(value: unknown): TerminalFontId {
  if (isCustomTerminalFontFamily(value)) return value;
  if (typeof value !== 'string') return fallback;
  // `hasOwn` keeps inherited properties out: without it, a stored 'toString' would return a
  // function. 'monospace' becomes 'system:monospace'.
  return (
    ids.find((id) => id === value) ??
    ((Object.hasOwn(earlierNames, value) && earlierNames[value]) || fallback)
  );
}

export function terminalFontLabel(
  value: unknown,
  customFonts: readonly Pick<CustomTerminalFont, 'id' | 'name'>[] = [],
): string {
  const id = normalizeTerminalFontFamily(value);
  if (isCustomTerminalFontFamily(id)) {
    // A custom font that isn't among the given ones, as when no list is passed, gets a general
    // translated name.
    return customFonts.find((font) => font.id === id)?.name ?? i18n.t('settings:terminal.customFont');
  }
  return labels[id] ?? i18n.t('settings:terminal.systemMonospaceFont');
}

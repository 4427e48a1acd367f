import { asPlainRecord } from '#contract/plain-record.ts';

export interface TerminalKeywordHighlightSettings {
  enabled: boolean;
  /** Where two match the same text, the earlier one paints it. */
  rules: TerminalKeywordHighlightRule[];
}

export interface TerminalKeywordHighlightRule {
  enabled: boolean;
  /** A regular expression. */
  pattern: string;
  note: string;
  /** As the user has typed it; `normalizeTerminalKeywordHighlightColor` makes a colour of it. */
  color: string;
}

const defaultColor = '#f59e0b';

export const createTerminalKeywordHighlightRule = (): TerminalKeywordHighlightRule => ({
  enabled: true,
  pattern: '',
  note: '',
  color: defaultColor,
});

export function normalizeTerminalKeywordHighlightSettings(value: unknown): TerminalKeywordHighlightSettings {
  const { enabled, rules } = asPlainRecord(value);
  return { enabled: enabled === true, rules: Array.isArray(rules) ? rules.map(normalizeRule) : [] };
}

/** Three or six hexadecimal digits, in lower case and six in the result. */
export function normalizeTerminalKeywordHighlightColor(value: unknown): string {
  const color = trimmed(value).toLowerCase();
  if (!isColor(color)) return defaultColor;
  return color.length === 4 ? color.replace(/[^#]/g, '$&$&') : color;
}

/** An empty colour is none: it stands for the default one. */
export const getTerminalKeywordHighlightColorError = (color: string): boolean =>
  color.trim() !== '' && !isColor(color.trim());

function normalizeRule(value: unknown): TerminalKeywordHighlightRule {
  const { enabled, pattern, note, color } = asPlainRecord(value);
  return {
    enabled: enabled !== false,
    pattern: trimmed(pattern),
    note: trimmed(note),
    color: trimmed(color) || defaultColor,
  };
}

const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

const isColor = (color: string): boolean => /^#(?:[\da-f]{3}|[\da-f]{6})$/i.test(color);

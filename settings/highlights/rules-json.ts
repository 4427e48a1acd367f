import { AppError } from '#core/errors/app-error.ts';
import type { TerminalKeywordHighlightRule } from '#session/keyword-highlight/keyword-highlight-settings.ts';

/** The form in which desktop clients exchange rules too. */
export const formatRules = (rules: readonly TerminalKeywordHighlightRule[]): string =>
  JSON.stringify(
    rules.map(({ enabled, pattern, note, color }) => ({ enabled, pattern, note, color })),
    null,
    2,
  );

/** Whatever the text holds; the settings make rules of it. */
export function parseRules(text: string): unknown[] {
  let rules: unknown;
  try {
    rules = JSON.parse(text);
  } catch (cause) {
    throw new AppError('settings:highlights.importParseFailed', {}, { cause });
  }
  if (!Array.isArray(rules)) throw new AppError('settings:highlights.importArrayRequired');
  return rules;
}

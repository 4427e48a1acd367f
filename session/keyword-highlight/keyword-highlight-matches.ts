import { AppError } from '#core/errors/app-error.ts';
import { translateError } from '#core/errors/translate-error.ts';
import {
  normalizeTerminalKeywordHighlightColor,
  type TerminalKeywordHighlightRule,
  type TerminalKeywordHighlightSettings,
} from './keyword-highlight-settings.ts';
import { LinearPattern } from './pattern/linear-pattern.ts';

export interface CompiledTerminalKeywordHighlightRule extends TerminalKeywordHighlightRule {
  /** Index among all rules. */
  order: number;
  regex: LinearPattern;
}

/** Places in one line's text. */
export interface TerminalKeywordHighlightMatch {
  start: number;
  end: number;
  /** "#rrggbb". */
  color: string;
}

const noMatches: TerminalKeywordHighlightMatch[] = [];

/** Leaves out rules whose pattern is wrong: the editor tells about those. */
export function compileTerminalKeywordHighlightRules({
  enabled,
  rules,
}: TerminalKeywordHighlightSettings): CompiledTerminalKeywordHighlightRule[] {
  if (!enabled) return [];
  return rules.flatMap((rule, order) => {
    const pattern = rule.pattern.trim();
    if (!rule.enabled || !pattern) return [];
    try {
      const color = normalizeTerminalKeywordHighlightColor(rule.color);
      return [{ ...rule, pattern, color, order, regex: new LinearPattern(pattern) }];
    } catch {
      return [];
    }
  });
}

/** For the user. Null for a pattern that can be used, and for none. */
export function getTerminalKeywordHighlightRegexError({
  pattern,
}: TerminalKeywordHighlightRule): string | null {
  try {
    if (pattern.trim()) new LinearPattern(pattern.trim());
    return null;
  } catch (error) {
    // What the user is just typing is no fault of the app, so it isn't reported.
    const explained = error instanceof SyntaxError ? AppError.fromMessage(detailOf(error)) : error;
    return translateError(explained, 'errors:validation.invalidPattern');
  }
}

/** The engine repeats the pattern in front of what is wrong with it. */
const detailOf = ({ message }: SyntaxError): string =>
  message.replace(/^Invalid regular expression: \/.*\/\w*: /s, '');

/** In their order, without overlaps. An earlier rule keeps what it has; a later one paints what is left of its match. */
export function findTerminalKeywordHighlightMatches(
  text: string,
  rules: readonly CompiledTerminalKeywordHighlightRule[],
  from = 0,
  to = text.length,
): TerminalKeywordHighlightMatch[] {
  let matches = noMatches;
  for (const { regex, color } of rules) {
    const places = regex.findIn(text, from, to);
    if (places.length === 0) continue;
    const found: TerminalKeywordHighlightMatch[] = [];
    for (let index = 0; index < places.length; index += 2) {
      found.push({
        start: (places[index] as number) - from,
        end: (places[index + 1] as number) - from,
        color,
      });
    }
    matches = matches.length === 0 ? found : merge(matches, found);
  }
  return matches;
}

/** Both in their order. */
function merge(
  earlier: readonly TerminalKeywordHighlightMatch[],
  later: readonly TerminalKeywordHighlightMatch[],
): TerminalKeywordHighlightMatch[] {
  const free: TerminalKeywordHighlightMatch[] = [];
  let next = 0;
  for (const { start, end, color } of later) {
    let at = start;
    while (next < earlier.length && (earlier[next] as TerminalKeywordHighlightMatch).end <= at) next++;
    for (let index = next; at < end; index++) {
      const taken = earlier[index];
      const freeEnd = Math.min(end, taken?.start ?? end);
      if (freeEnd > at) free.push({ start: at, end: freeEnd, color });
      at = taken ? Math.max(at, taken.end) : end;
    }
  }
  return [...earlier, ...free].sort((first, second) => first.start - second.start);
}

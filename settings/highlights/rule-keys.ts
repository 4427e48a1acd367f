import type { TerminalKeywordHighlightRule } from '#session/keyword-highlight/keyword-highlight-settings.ts';

/** Rules have no ids. These travel with them when they move, and tell equal ones apart. */
export function ruleKeys(rules: readonly TerminalKeywordHighlightRule[]): string[] {
  const seen = new Map<string, number>();
  return rules.map((rule) => {
    const text = JSON.stringify(rule);
    const count = (seen.get(text) ?? 0) + 1;
    seen.set(text, count);
    return `${count} ${text}`;
  });
}

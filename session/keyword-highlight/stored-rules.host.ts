import { updateTerminalPreferences } from '#session/terminal-preferences/update-terminal-preferences.ts';
import type { TerminalKeywordHighlightRule } from './keyword-highlight-settings.ts';

/**
 * Puts the rule in the place of the one that it was made of, wherever that stands by now. Null: there was none. A new
 * rule, and one whose original is gone, comes last.
 */
export async function storeRule(
  rule: TerminalKeywordHighlightRule,
  original: TerminalKeywordHighlightRule | null,
): Promise<void> {
  await updateTerminalPreferences(({ keywordHighlight }) => {
    const rules = [...keywordHighlight.rules];
    const place = rules.findIndex((stored) => JSON.stringify(stored) === JSON.stringify(original));
    rules.splice(place < 0 ? rules.length : place, place < 0 ? 0 : 1, rule);
    return { keywordHighlight: { ...keywordHighlight, rules } };
  });
}

/** Whether there was one to switch off. */
export async function switchOffRules(pattern: string): Promise<boolean> {
  let isSwitchedOff = false;
  await updateTerminalPreferences(({ keywordHighlight }) => {
    isSwitchedOff = keywordHighlight.rules.some((rule) => rule.enabled && rule.pattern === pattern);
    const rules = keywordHighlight.rules.map((rule) =>
      rule.pattern === pattern ? { ...rule, enabled: false } : rule,
    );
    return isSwitchedOff ? { keywordHighlight: { ...keywordHighlight, rules } } : {};
  });
  return isSwitchedOff;
}

/*
 * Disables the stored highlight rules that have a given pattern, duplicates included, and reports
 * whether one of them was still enabled.
 */
import { updateTerminalPreferences } from '#session/terminal-preferences/update-terminal-preferences.ts';

/** Whether there was one to switch off. */
export async function switchOffRules(pattern: string): Promise<boolean> {
  let isSwitchedOff = false;
  await updateTerminalPreferences(({ keywordHighlight }) => {
    isSwitchedOff = keywordHighlight.rules.some((rule) => rule.enabled && rule.pattern === pattern);
    const rules = keywordHighlight.rules.map((rule) =>
      rule.pattern === pattern ? { ...rule, enabled: false } : rule,
    );
    // With none enabled, the change is empty and the caller gets false.
    return isSwitchedOff ? { keywordHighlight: { ...keywordHighlight, rules } } : {};
  });
  return isSwitchedOff;
}

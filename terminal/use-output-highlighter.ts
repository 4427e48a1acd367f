import { useLayoutEffect, useState } from 'react';
import { reportError } from '#core/errors/report-error.ts';
import { OutputHighlighter } from '#session/keyword-highlight/output-highlighter.ts';
import { switchOffCostlyRule } from '#session/keyword-highlight/switch-off-costly-rule.ts';
import { useTerminalThemeSettings } from './use-terminal-preferences.ts';

/** One for each terminal, with the rules as they were saved last. */
export function useOutputHighlighter(): OutputHighlighter {
  const { keywordHighlight } = useTerminalThemeSettings().preferences;
  const [highlighter] = useState(
    () => new OutputHighlighter((rule) => void switchOffCostlyRule(rule).catch(reportError)),
  );
  useLayoutEffect(() => highlighter.use(keywordHighlight), [highlighter, keywordHighlight]);
  return highlighter;
}

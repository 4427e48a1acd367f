import {
  createTerminalKeywordHighlightOutputState,
  decorateTerminalOutput,
  resetTerminalKeywordHighlightOutputState,
} from './decorate-terminal-output.ts';
import {
  type CompiledTerminalKeywordHighlightRule,
  compileTerminalKeywordHighlightRules,
} from './keyword-highlight-matches.ts';
import type {
  TerminalKeywordHighlightRule,
  TerminalKeywordHighlightSettings,
} from './keyword-highlight-settings.ts';

/** Highlights the output of one terminal, which must pass through it in its order. */
export class OutputHighlighter {
  private settings = '';
  private rules: CompiledTerminalKeywordHighlightRule[] = [];
  private readonly state = createTerminalKeywordHighlightOutputState();
  private readonly onCostlyRule: (rule: TerminalKeywordHighlightRule) => void;

  /** Told once of each rule that takes too long. It is not used any more. */
  constructor(onCostlyRule: (rule: TerminalKeywordHighlightRule) => void) {
    this.onCostlyRule = onCostlyRule;
  }

  /** Applies to what is written from now on. */
  use(settings: TerminalKeywordHighlightSettings): void {
    const used = JSON.stringify(settings);
    // The same settings come again whenever others change.
    if (used === this.settings) return;
    this.settings = used;
    this.rules = compileTerminalKeywordHighlightRules(settings);
  }

  /** `state`: of a text that stands apart from the other output. */
  highlight(output: string, state = this.state): string {
    const decorated = decorateTerminalOutput(output, this.rules, state);
    const costly = this.rules.filter((rule) => rule.regex.isExhausted);
    if (costly.length > 0) {
      this.rules = this.rules.filter((rule) => !costly.includes(rule));
      costly.forEach(this.onCostlyRule);
    }
    return decorated;
  }

  /** When the terminal is cleared. */
  reset(): void {
    resetTerminalKeywordHighlightOutputState(this.state);
  }
}

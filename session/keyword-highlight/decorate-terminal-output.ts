import { endOfControl, findControl, readCSI } from './control-sequences.ts';
import {
  type CompiledTerminalKeywordHighlightRule,
  findTerminalKeywordHighlightMatches,
  type TerminalKeywordHighlightMatch,
} from './keyword-highlight-matches.ts';
import { changeForeground, defaultForeground } from './text-foreground.ts';

/** What has to be known of earlier output. Each terminal view has its own. */
export interface TerminalKeywordHighlightOutputState {
  /** Full-screen programs paint themselves. */
  alternateScreen: boolean;
  /** The beginning of a sequence or character whose rest is still to come. */
  pendingControl: string;
  /** Begins the sequence whose first part was too long to be held back. */
  openControl: string;
  /** Sets the colour that the output has chosen for its text. */
  foregroundRestore: string;
  /** `foregroundRestore` from before the alternate screen. */
  savedForegroundRestore: string;
}

const maxLineLength = 8192;
/** A picture or a clipboard may come as one sequence, which is passed on in parts. */
const maxPendingLength = 4096;

export const createTerminalKeywordHighlightOutputState = (): TerminalKeywordHighlightOutputState => ({
  alternateScreen: false,
  pendingControl: '',
  openControl: '',
  foregroundRestore: defaultForeground,
  savedForegroundRestore: defaultForeground,
});

export function resetTerminalKeywordHighlightOutputState(state: TerminalKeywordHighlightOutputState): void {
  Object.assign(state, createTerminalKeywordHighlightOutputState());
}

/** The output with the rules' matches in their colours. All else stays as it is, and in its order. */
export function decorateTerminalOutput(
  chunk: string,
  rules: readonly CompiledTerminalKeywordHighlightRule[],
  state: TerminalKeywordHighlightOutputState,
): string {
  const text = state.openControl + state.pendingControl + chunk;
  const painter = new OutputPainter(text, state.openControl.length, rules, state);
  state.openControl = '';
  state.pendingControl = '';
  return painter.paint();
}

class OutputPainter {
  private readonly text: string;
  private readonly rules: readonly CompiledTerminalKeywordHighlightRule[];
  private readonly state: TerminalKeywordHighlightOutputState;
  private painted = '';
  /** The text up to here is in `painted`. */
  private done: number;
  private lineStart = 0;
  /** Start and end of the sequences within the line that don't move the cursor. */
  private controls: number[] = [];

  constructor(
    text: string,
    done: number,
    rules: readonly CompiledTerminalKeywordHighlightRule[],
    state: TerminalKeywordHighlightOutputState,
  ) {
    this.text = text;
    this.done = done;
    this.rules = rules;
    this.state = state;
  }

  paint(): string {
    const end = this.readControls();
    if (this.lineStart < end) this.endLine(end, end);
    return this.painted + this.text.slice(this.done, end);
  }

  /** Tells how much of the text can be written now. */
  private readControls(): number {
    const { text, rules, state } = this;
    for (let at = 0; ; ) {
      const start = findControl(text, at, rules.length > 0 && !state.alternateScreen);
      if (start === text.length) break;
      const end = endOfControl(text, start);
      if (end < 0) return this.holdBack(start);
      this.readControl(start, end);
      at = end;
    }
    if (!/[\ud800-\udbff]$/.test(text)) return text.length;
    state.pendingControl = text.slice(-1);
    return text.length - 1;
  }

  private holdBack(start: number): number {
    const { text, state } = this;
    if (start >= this.done && text.length - start <= maxPendingLength) {
      state.pendingControl = text.slice(start);
      return start;
    }
    state.openControl = text.slice(start, start + (text[start] === '\x1b' ? 2 : 1));
    // An escape character at the end may be the first half of what ends the sequence.
    state.pendingControl = text.endsWith('\x1b') ? '\x1b' : '';
    const end = text.length - state.pendingControl.length;
    this.endLine(start, end);
    return end;
  }

  private readControl(start: number, end: number): void {
    const { text, state } = this;
    const { csiFinal, csiParameters = '' } = readCSI(text, start, end);
    const isReset = text.startsWith('\x1bc', start);
    const isInline = text[start] === '\x1b' && !isReset && (csiFinal === undefined || csiFinal === 'm');
    if (isInline || csiFinal === 'm') {
      if (!state.alternateScreen) this.controls.push(start, end);
      return;
    }
    this.endLine(start, end);
    if (isReset) {
      resetTerminalKeywordHighlightOutputState(state);
    } else if (switchesScreen(csiFinal, csiParameters) && state.alternateScreen !== (csiFinal === 'h')) {
      state.alternateScreen = csiFinal === 'h';
      if (state.alternateScreen) state.savedForegroundRestore = state.foregroundRestore;
      else state.foregroundRestore = state.savedForegroundRestore;
    }
  }

  /** The next line begins behind what has ended this one. */
  private endLine(end: number, next: number): void {
    const { lineStart, controls } = this;
    this.lineStart = next;
    if (controls.length > 0) this.controls = [];
    if (this.state.alternateScreen) return;
    this.paintLine(lineStart, end, controls, this.findMatches(lineStart, end, controls));
  }

  private findMatches(start: number, end: number, controls: readonly number[]) {
    if (this.rules.length === 0 || start === end) return [];
    if (controls.length === 0) {
      if (end - start > maxLineLength) return [];
      return findTerminalKeywordHighlightMatches(this.text, this.rules, start, end);
    }
    let line = '';
    let at = start;
    for (let index = 0; index < controls.length; index += 2) {
      line += this.text.slice(at, controls[index]);
      at = controls[index + 1] as number;
    }
    line += this.text.slice(at, end);
    return line.length > maxLineLength ? [] : findTerminalKeywordHighlightMatches(line, this.rules);
  }

  private paintLine(
    start: number,
    end: number,
    controls: readonly number[],
    matches: readonly TerminalKeywordHighlightMatch[],
  ): void {
    let next = 0;
    let isPainting = false;
    /** From a place in the line to the same one in the text. */
    let offset = start;
    for (let index = 0; index <= controls.length; index += 2) {
      const pieceEnd = controls[index] ?? end;
      for (let match = matches[next]; match; match = matches[next]) {
        if (!isPainting) {
          if (match.start + offset >= pieceEnd) break;
          this.insert(match.start + offset, colorSequence(match.color));
          isPainting = true;
        }
        if (match.end + offset > pieceEnd) break;
        this.insert(match.end + offset, this.state.foregroundRestore);
        isPainting = false;
        next++;
      }
      const controlEnd = controls[index + 1];
      if (controlEnd === undefined) return;
      offset += controlEnd - pieceEnd;
      const { csiFinal, csiParameters = '' } = readCSI(this.text, pieceEnd, controlEnd);
      if (csiFinal !== 'm') continue;
      this.state.foregroundRestore = changeForeground(this.state.foregroundRestore, csiParameters);
      if (isPainting)
        this.insert(controlEnd, colorSequence((matches[next] as TerminalKeywordHighlightMatch).color));
    }
  }

  private insert(at: number, sequence: string): void {
    this.painted += this.text.slice(this.done, at) + sequence;
    this.done = at;
  }
}

const switchesScreen = (final: string | undefined, parameters: string): boolean =>
  (final === 'h' || final === 'l') && /^\?(?:.*;)?(?:47|1047|1049)(?:;|$)/.test(parameters);

function colorSequence(color: string): string {
  const value = Number.parseInt(color.slice(1), 16);
  return `\x1b[38;2;${value >> 16};${(value >> 8) & 0xff};${value & 0xff}m`;
}

import type { TerminalSize } from '#contract/terminal-size.ts';
import type { TerminalViewCommands } from '#contract/terminal-view.ts';
import { createTurns } from '#platform/turns.ts';
import {
  createTerminalKeywordHighlightOutputState,
  type TerminalKeywordHighlightOutputState,
} from '#session/keyword-highlight/decorate-terminal-output.ts';
import { type OutputKind, terminalReset } from '#session/session-outputs.ts';

/** In milliseconds. The page reacts to the user between two turns. */
const turn = 8;
/** A flood leaves room for a frame after so many milliseconds. More frames would only make it take longer. */
const frameEvery = 32;
/** UTF-16 units in one write: a small part of a turn, on a slow phone too. */
const pieceLength = 32_768;
/** Lines cost more than letters: a piece of nothing else would take several turns. */
const mostLines = 2048;
const lineEnd = /[\n\v\f\x84\x85]/g;

/** Paints keywords. Sees all output, in its order; a text that stands apart has a state of its own. */
interface Highlighter {
  highlight(text: string, state?: TerminalKeywordHighlightOutputState): string;
  reset(): void;
}

interface PumpedView extends Pick<TerminalViewCommands, 'write' | 'replay' | 'putAbove'> {
  opened: Promise<void>;
}

/**
 * Hands output to the view: the first piece at once, so that an echo never waits, and a flood in turns. A hidden page has
 * no frames and hardly any timers, so there it needs neither.
 */
export class OutputPump {
  private readonly view: PumpedView;
  private readonly highlighter: Highlighter;
  /** Needs no limit: the server waits until its output is drawn. */
  private waiting: { text: string; kind: OutputKind; size: TerminalSize | undefined; settle: () => void }[] =
    [];
  /** Another one each time that the terminal is cleared. */
  private beginning = {};
  private readonly unsettled = new Set<() => void>();
  private readonly nextTurn = new MessageChannel();
  private isOpen = false;
  private isBetweenTurns = false;
  private lastFrame = 0;

  constructor(view: PumpedView, highlighter: Highlighter) {
    this.view = view;
    this.highlighter = highlighter;
    this.nextTurn.port1.onmessage = this.takeTurn;
    document.addEventListener('visibilitychange', this.takeTurn);
    void view.opened.then(() => {
      this.isOpen = true;
      this.takeTurn();
    });
  }

  /** Resolves when the text is drawn, or dropped because nobody will see it. */
  write(text: string, kind: OutputKind, size?: TerminalSize): Promise<void> {
    if (kind === 'above' && size) return this.putAbove(text, size);
    // What came before would be wiped away.
    if (text.startsWith(terminalReset)) this.clear();
    return new Promise((resolve) => {
      const settle = () => {
        this.unsettled.delete(settle);
        resolve();
      };
      this.unsettled.add(settle);
      this.waiting.push({ text, kind, size, settle });
      if (!this.isBetweenTurns) this.takeTurn();
    });
  }

  clear(): void {
    this.waiting = [];
    this.beginning = {};
    this.highlighter.reset();
    for (const settle of this.unsettled) settle();
  }

  stop(): void {
    document.removeEventListener('visibilitychange', this.takeTurn);
    this.nextTurn.port1.close();
    this.clear();
  }

  /** Nobody waits for older lines, so all other output goes first. */
  private async putAbove(text: string, size: TerminalSize): Promise<void> {
    const { beginning } = this;
    await this.write('', 'new');
    const letOthersWork = createTurns();
    const state = createTerminalKeywordHighlightOutputState();
    let painted = '';
    for (let rest = text; rest && this.beginning === beginning; await letOthersWork()) {
      const length = endOfPiece(rest);
      painted += this.highlighter.highlight(rest.slice(0, length), state);
      rest = rest.slice(length);
    }
    if (this.beginning === beginning) await this.view.putAbove(painted, size);
  }

  private readonly takeTurn = (): void => {
    if (!this.isOpen) return;
    const end = performance.now() + turn;
    while (this.waiting.length > 0 && performance.now() < end) this.writePiece();
    this.isBetweenTurns = this.waiting.length > 0;
    if (!this.isBetweenTurns) return;
    if (document.hidden || performance.now() - this.lastFrame < frameEvery) {
      this.nextTurn.port2.postMessage(null);
    } else {
      requestAnimationFrame(() => {
        this.lastFrame = performance.now();
        this.nextTurn.port2.postMessage(null);
      });
    }
  };

  private writePiece(): void {
    const [next] = this.waiting;
    if (!next) return;
    // For another size the view has to change its own twice.
    const length = next.size ? next.text.length : endOfPiece(next.text);
    const piece = this.highlighter.highlight(next.text.slice(0, length));
    next.text = next.text.slice(length);
    const drawn = next.kind === 'replayed' ? this.view.replay(piece, next.size) : this.view.write(piece);
    if (next.text) return;
    this.waiting.shift();
    void drawn.then(next.settle, next.settle);
  }
}

function endOfPiece(text: string): number {
  lineEnd.lastIndex = 0;
  for (let line = 0; line < mostLines; line++) {
    if (!lineEnd.test(text) || lineEnd.lastIndex >= pieceLength) return pieceLength;
  }
  return lineEnd.lastIndex;
}

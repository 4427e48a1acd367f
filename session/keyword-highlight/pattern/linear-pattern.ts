import { type Allowance, Automaton, type AutomatonOptions, type State, surroundingOf } from './automaton.ts';
import { createMatchBeginning } from './match-beginning.ts';
import { type PatternNode, parsePattern } from './parse-pattern.ts';
import { createProgram, type Direction } from './pattern-program.ts';
import { SymbolTable } from './symbols.ts';

/** Characters that a pattern may read for each one that it is given. Ordinary ones read it about once. */
const readsPerCharacter = 256;
/** Saved up at most: a fifth of a second on a laptop, once in the life of a bad pattern. */
const maxSavedReads = 25_000_000;
/** How often a line may be read for beginnings that lead to nothing, before it is read for all of them at once. */
const maxRereads = 4;

const nothing: readonly number[] = [];

/** The part of a text that a pattern sees, with the looks that hold in front of each of its places. */
interface Line {
  text: string;
  from: number;
  to: number;
  looks: Uint16Array | null;
}

/**
 * A regular expression that cannot run away: it takes the grammar of JavaScript's flags "iu" but for references back to
 * a group, finds the same matches, and needs a time that grows with the text alone. Only where a repeated part can itself be
 * empty, as in `(a??)*`, may it prefer another match.
 */
export class LinearPattern {
  private readonly symbols: SymbolTable;
  private readonly beginning: RegExp | null;
  private lastBeginning = { text: '', from: 0, found: -1 };
  /** Finds the end of a match that begins at one place, or at the first possible one. */
  private readonly here: Automaton;
  private readonly anywhere: Automaton;
  private readonly starts: Automaton;
  private readonly looks: Automaton[];
  private readonly allowance: Allowance = { reads: maxSavedReads };

  constructor(source: string) {
    const { root, sets, looks } = parsePattern(source);
    this.symbols = new SymbolTable(sets);
    const compile = (node: PatternNode, direction: Direction, options: AutomatonOptions) =>
      new Automaton(createProgram(node, direction), this.symbols, this.allowance, options);
    this.here = compile(root, 'forward', { isFloating: false, findsPreferred: true });
    this.anywhere = compile(root, 'forward', { isFloating: true, findsPreferred: true });
    this.beginning = createMatchBeginning(createProgram(root, 'forward'), sets);
    this.starts = compile(root, 'backward', { isFloating: false, findsPreferred: false });
    // What stands ahead of a place is found from behind: so one reading serves all places.
    this.looks = looks.map(({ ahead, body }) =>
      compile(body, ahead ? 'backward' : 'forward', { isFloating: true, findsPreferred: false }),
    );
  }

  /** A few patterns still take far more time than all others. Such a one finds nothing any more. */
  get isExhausted(): boolean {
    return this.allowance.reads < 0;
  }

  /** Start and end of each match that is not empty, one after the other. Nothing outside the part is seen. */
  findIn(text: string, from: number, to: number): readonly number[] {
    let at = this.findBeginning(text, from, to);
    if (at >= to || this.isExhausted) return nothing;
    this.allowance.reads = Math.min(this.allowance.reads + (to - from) * readsPerCharacter, maxSavedReads);
    const line: Line = { text, from, to, looks: null };
    if (this.looks.length > 0) this.findLooks(line);
    const found: number[] = [];
    while (at < to && !this.isExhausted) {
      const match = this.findMatch(line, at);
      if (!match) break;
      if (match.start < match.end) found.push(match.start, match.end);
      at = match.start < match.end ? match.end : match.end + lengthAfter(line, match.end);
    }
    return found;
  }

  private findMatch(line: Line, from: number): { start: number; end: number } | null {
    const { text, to } = line;
    const leastReads = this.allowance.reads - maxRereads * (to - from);
    let start = this.findBeginning(text, from, to);
    while (this.beginning && start < to && this.allowance.reads > leastReads) {
      const end = this.findEnd(this.here, line, start);
      if (end >= 0) return { start, end };
      start = this.findBeginning(text, start + lengthAfter(line, start), to);
    }
    if (start >= to) return null;
    const end = this.findEnd(this.anywhere, line, start);
    return end < 0 ? null : { start: this.findStart(line, start, end), end };
  }

  /** The next place where a match may begin; `to` or further on when there is none. */
  private findBeginning(text: string, from: number, to: number): number {
    if (!this.beginning) return from;
    const { text: lastText, from: lastFrom, found: lastFound } = this.lastBeginning;
    if (from >= lastFrom && from <= lastFound && text === lastText) return lastFound;
    this.beginning.lastIndex = from;
    const found = this.beginning.exec(text)?.index ?? text.length;
    // The lines of a long text are asked for one after the other, and most hold none.
    if (to < text.length) this.lastBeginning = { text, from, found };
    return found;
  }

  /** Where the match ends that an automaton finds from a place on, or -1. */
  private findEnd(automaton: Automaton, line: Line, start: number): number {
    const { text, from, to, looks } = line;
    const { ofUnit } = this.symbols;
    let state = this.startAt(automaton, line, start, true);
    let end = -1;
    let at = start;
    while (at < to) {
      let symbol = ofUnit[text.charCodeAt(at)] as number;
      let length = 1;
      if (symbol === 0) {
        length = lengthAfter(line, at);
        symbol = this.symbolOf(line, at, length);
      }
      if (looks) symbol = this.symbols.withLooks(symbol, looks[at - from] as number);
      const next: State | undefined = state.next[symbol];
      state = next ?? automaton.step(state, symbol);
      if (state.matched) end = at;
      if (state.isOver || (!next && this.isExhausted)) break;
      at += length;
    }
    this.allowance.reads -= at - start;
    if (at < to) return end;
    const edge = this.symbols.withLooks(this.symbols.edge, looks?.[to - from] ?? 0);
    return (state.next[edge] ?? automaton.step(state, edge)).matched ? to : end;
  }

  /** The first place from which a match reaches to this end. */
  private findStart(line: Line, first: number, end: number): number {
    return this.findPlaces(this.starts, line, end, first).at(-1) ?? end;
  }

  private findLooks(line: Line): void {
    const looks = new Uint16Array(line.to - line.from + 1);
    line.looks = looks;
    for (const [index, automaton] of this.looks.entries()) {
      const isForward = automaton.direction === 'forward';
      const [start, last] = isForward ? [line.from, line.to] : [line.to, line.from];
      for (const at of this.findPlaces(automaton, line, start, last)) {
        looks[at - line.from] = (looks[at - line.from] as number) | (1 << index);
      }
    }
  }

  /** Reads from one place to another, forward or backward, and notes where the automaton has matched. */
  private findPlaces(automaton: Automaton, line: Line, start: number, last: number): number[] {
    const { from, to, looks } = line;
    const isForward = automaton.direction === 'forward';
    const places: number[] = [];
    let state = this.startAt(automaton, line, start, isForward);
    for (let at = start; !state.isOver && !this.isExhausted; ) {
      const length = isForward ? lengthAfter(line, at) : lengthBefore(line, at);
      const character = length
        ? this.symbolOf(line, isForward ? at : at - length, length)
        : this.symbols.edge;
      const symbol = this.symbols.withLooks(character, looks?.[at - from] ?? 0);
      state = state.next[symbol] ?? automaton.step(state, symbol);
      this.allowance.reads--;
      if (state.matched) places.push(at);
      if (at === last || at === (isForward ? to : from)) break;
      at += isForward ? length : -length;
    }
    return places;
  }

  private startAt(automaton: Automaton, line: Line, at: number, isForward: boolean): State {
    const length = isForward ? lengthBefore(line, at) : lengthAfter(line, at);
    if (length === 0) return automaton.startAfter('edge');
    const symbol = this.symbolOf(line, isForward ? at - length : at, length);
    return automaton.startAfter(surroundingOf(this.symbols.get(symbol)));
  }

  private symbolOf({ text }: Line, at: number, length: number): number {
    const known = this.symbols.ofUnit[text.charCodeAt(at)];
    if (known) return known;
    this.allowance.reads -= this.symbols.setCount;
    return this.symbols.of(text.slice(at, at + length));
  }
}

/** A character outside the Basic Multilingual Plane takes two places. 0 at the end of the line. */
const lengthAfter = ({ text, to }: Line, at: number): number =>
  at >= to ? 0 : at + 1 < to && isPair(text, at) ? 2 : 1;

const lengthBefore = ({ text, from }: Line, at: number): number =>
  at <= from ? 0 : at - 1 > from && isPair(text, at - 2) ? 2 : 1;

const isPair = (text: string, at: number): boolean =>
  (text.charCodeAt(at) & 0xfc00) === 0xd800 && (text.charCodeAt(at + 1) & 0xfc00) === 0xdc00;

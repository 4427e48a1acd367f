import type { Direction, Instruction, Program } from './pattern-program.ts';
import type { PatternSymbol, SymbolTable } from './symbols.ts';

/** All that a matcher knows between two characters. */
export interface State {
  /** The state after each symbol, by its id; filled in when it is first needed. */
  next: (State | undefined)[];
  /** A match ended in front of the symbol that led here. */
  matched: boolean;
  /** Nothing that follows can match any more. */
  isOver: boolean;
  /** Steps to be taken, in order of preference. */
  threads: readonly number[];
  before: Surrounding;
}

export type Surrounding = 'edge' | 'word' | 'other';

export const surroundingOf = ({ isEdge, sets }: PatternSymbol): Surrounding =>
  isEdge ? 'edge' : sets[0] ? 'word' : 'other';

/** How many characters may still be read. */
export interface Allowance {
  reads: number;
}

export interface AutomatonOptions {
  /** The match may begin further on. */
  isFloating: boolean;
  /** Goes for the match that the pattern prefers, and gives up the others. */
  findsPreferred: boolean;
}

/** What a computed step takes, in characters read. */
const stepCost = 32;

/** Steps kept in all states together. A pattern with more keeps computing them anew. */
const maxKeptThreads = 500_000;

/**
 * Follows all ways through a pattern at once, so that each character is read once, however the pattern is made. What is
 * computed for a state and a symbol is kept: after a few lines of output, reading a character is one look-up.
 */
export class Automaton {
  readonly direction: Direction;
  private states = new Map<string, State>();
  private starts: Partial<Record<Surrounding, State>> = {};
  private keptThreads = 0;
  private readonly instructions: readonly Instruction[];
  private readonly start: number;
  private readonly symbols: SymbolTable;
  private readonly allowance: Allowance;
  private readonly findsPreferred: boolean;

  constructor(
    { direction, instructions, anchored, floating }: Program,
    symbols: SymbolTable,
    allowance: Allowance,
    { isFloating, findsPreferred }: AutomatonOptions,
  ) {
    this.direction = direction;
    this.instructions = instructions;
    this.start = isFloating ? floating : anchored;
    this.symbols = symbols;
    this.allowance = allowance;
    this.findsPreferred = findsPreferred;
  }

  startAfter(before: Surrounding): State {
    this.starts[before] ??= this.keep([this.start], before, false);
    return this.starts[before];
  }

  step(state: State, symbolId: number): State {
    const symbol = this.symbols.get(symbolId);
    const { reached, matched } = this.follow(state, symbol);
    const threads = new Set<number>();
    for (const instruction of reached) {
      if (symbol.isEdge) break;
      if (instruction.kind === 'any' || symbol.sets[instruction.set]) threads.add(instruction.next);
    }
    const next = this.keep([...threads], surroundingOf(symbol), matched);
    state.next[symbolId] = next;
    return next;
  }

  /** Takes every step that reads nothing. */
  private follow({ threads, before }: State, symbol: PatternSymbol) {
    const reached: (Instruction & { kind: 'character' | 'any' })[] = [];
    const waiting = threads.toReversed();
    const seen = new Set<number>();
    const isBoundary = (before === 'word') !== (surroundingOf(symbol) === 'word');
    let matched = false;
    for (let at = waiting.pop(); at !== undefined; at = waiting.pop()) {
      if (seen.has(at)) continue;
      seen.add(at);
      const instruction = this.instructions[at] as Instruction;
      if (instruction.kind === 'character' || instruction.kind === 'any') {
        reached.push(instruction);
      } else if (instruction.kind === 'match') {
        matched = true;
        if (this.findsPreferred) break;
      } else if (instruction.kind === 'fork') {
        waiting.push(instruction.other, instruction.next);
      } else if (holds(instruction)) {
        waiting.push(instruction.next);
      }
    }
    this.allowance.reads -= seen.size * stepCost;
    return { reached, matched };

    function holds(condition: Instruction & { kind: 'edge' | 'boundary' | 'look' }): boolean {
      if (condition.kind === 'edge') return condition.isBehind ? before === 'edge' : symbol.isEdge;
      const isTrue = condition.kind === 'boundary' ? isBoundary : (symbol.looks >> condition.index) & 1;
      return Boolean(isTrue) !== condition.negated;
    }
  }

  private keep(threads: number[], before: Surrounding, matched: boolean): State {
    const key = `${before} ${matched} ${threads.join()}`;
    const known = this.states.get(key);
    if (known) return known;
    if (this.keptThreads > maxKeptThreads) {
      this.states = new Map();
      this.starts = {};
      this.keptThreads = 0;
    }
    const state: State = { next: [], matched, isOver: threads.length === 0, threads, before };
    this.states.set(key, state);
    this.keptThreads += threads.length + 1;
    return state;
  }
}

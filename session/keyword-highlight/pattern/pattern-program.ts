import { AppError } from '#core/errors/app-error.ts';
import type { PatternNode } from './parse-pattern.ts';

/** Steps of a matcher that reads in one direction. "Behind" is where it comes from. */
export type Instruction =
  | { kind: 'character'; set: number; next: number }
  | { kind: 'any'; next: number }
  /** Goes both ways; the first is preferred. */
  | { kind: 'fork'; next: number; other: number }
  | { kind: 'edge'; isBehind: boolean; next: number }
  | { kind: 'boundary'; negated: boolean; next: number }
  | { kind: 'look'; index: number; negated: boolean; next: number }
  | { kind: 'match' };

export type Direction = 'forward' | 'backward';

export interface Program {
  direction: Direction;
  instructions: Instruction[];
  /** Where it begins when the match begins here. */
  anchored: number;
  /** Where it begins when the match may also begin further on. */
  floating: number;
}

/** Far above what people write; repeated repetitions multiply. */
const maxInstructions = 5000;

export function createProgram(root: PatternNode, direction: Direction): Program {
  const instructions: Instruction[] = [];
  const isForward = direction === 'forward';

  function add(instruction: Instruction): number {
    if (instructions.length === maxInstructions) throw new AppError('errors:validation.unsupportedPattern');
    return instructions.push(instruction) - 1;
  }

  /** Adds the steps of a node, which lead on to `next`, and tells where they begin. */
  function compile(node: PatternNode, next: number): number {
    switch (node.kind) {
      case 'character':
        return add({ kind: 'character', set: node.set, next });
      case 'sequence':
        return node.parts[isForward ? 'reduceRight' : 'reduce']((after, part) => compile(part, after), next);
      case 'choice':
        return node.options
          .map((option) => compile(option, next))
          .reduceRight((other, option) => add({ kind: 'fork', next: option, other }));
      case 'repeat':
        return repeat(node, next);
      case 'edge':
        return add({ kind: 'edge', isBehind: (node.side === 'start') === isForward, next });
      case 'boundary':
        return add({ kind: 'boundary', negated: node.negated, next });
      case 'look':
        return add({ kind: 'look', index: node.index, negated: node.negated, next });
    }
  }

  function repeat({ body, min, max, lazy }: PatternNode & { kind: 'repeat' }, next: number): number {
    const fork = (again: number, leave: number): Instruction =>
      lazy ? { kind: 'fork', next: leave, other: again } : { kind: 'fork', next: again, other: leave };
    let start = next;
    if (max === Infinity) {
      start = add({ kind: 'match' });
      instructions[start] = fork(compile(body, start), next);
    }
    for (let count = min; count < max && max !== Infinity; count++) {
      const again = compile(body, start);
      if (again === start) break;
      start = add(fork(again, next));
    }
    for (let count = 0; count < min; count++) {
      const once = compile(body, start);
      if (once === start) break;
      start = once;
    }
    return start;
  }

  const anchored = compile(root, add({ kind: 'match' }));
  const floating = add({ kind: 'match' });
  instructions[floating] = { kind: 'fork', next: anchored, other: add({ kind: 'any', next: floating }) };
  return { direction, instructions, anchored, floating };
}

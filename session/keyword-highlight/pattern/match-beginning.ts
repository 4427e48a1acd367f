import type { Program } from './pattern-program.ts';

/** The native engine looks at so many characters at once. */
const maxLength = 4;
const maxBeginnings = 16;

/**
 * Finds where a match may begin, by its first characters. These are of fixed lengths, so the native engine is safe to use,
 * and it passes over ordinary output many times faster. Null when a match may begin with anything, or be empty.
 */
export function createMatchBeginning(program: Program, sets: readonly string[]): RegExp | null {
  let beginnings = [{ source: '', next: program.anchored }];
  let sources: string[] | null = null;
  for (let length = 1; length <= maxLength; length++) {
    const longer = new Map<string, (typeof beginnings)[number]>();
    for (const { source, next } of beginnings) {
      for (const { set, after } of charactersAt(program, next)) {
        // A match that ends here is one whole beginning.
        const reached = set === null ? { source, next } : { source: source + sets[set], next: after };
        longer.set(`${reached.next} ${reached.source}`, reached);
      }
    }
    beginnings = [...longer.values()];
    const found = new Set(beginnings.map(({ source }) => source));
    if (longer.size > maxBeginnings || found.has('')) break;
    sources = [...found];
  }
  const matchesAnything = !sources || sources.some((source) => /^(?:\.|\\[A-Z]|\[\^)/.test(source));
  return matchesAnything ? null : new RegExp(sources?.join('|') ?? '', 'giu');
}

/** Conditions are taken as met. */
function charactersAt({ instructions }: Program, start: number): { set: number | null; after: number }[] {
  const found: { set: number | null; after: number }[] = [];
  const seen = new Set<number>();
  const waiting = [start];
  for (let at = waiting.pop(); at !== undefined; at = waiting.pop()) {
    const instruction = instructions[at];
    if (!instruction || seen.has(at)) continue;
    seen.add(at);
    if (instruction.kind === 'match') found.push({ set: null, after: at });
    else if (instruction.kind === 'character') found.push({ set: instruction.set, after: instruction.next });
    else if (instruction.kind === 'fork') waiting.push(instruction.other, instruction.next);
    else waiting.push(instruction.next);
  }
  return found;
}

import { maxLooks } from './parse-pattern.ts';

/** What a matcher has to know of a character and the place in front of it. Characters that no pattern tells apart share one. */
export interface PatternSymbol {
  id: number;
  /** For each set whether it has the character. */
  sets: readonly boolean[];
  /** True beyond the last character. */
  isEdge: boolean;
  /** One bit for each look that holds at this place. */
  looks: number;
}

/** Sorts characters by the sets of a pattern. The browser's own engine tells which have them, so upper case counts right. */
export class SymbolTable {
  /** Ids by UTF-16 unit. 0: not met yet, or one half of a character. */
  readonly ofUnit = new Uint16Array(0x10000);
  readonly edge: number;
  /** Nothing has the id 0. */
  private readonly symbols: (PatternSymbol | null)[] = [null];
  private readonly ids = new Map<string, number>();
  /** Pairs of units, and halves that stand alone. */
  private readonly others = new Map<string, number>();
  private readonly ofPlace = new Map<number, number>();
  private readonly tests: RegExp[];

  constructor(sets: string[]) {
    this.tests = sets.map((set) => new RegExp(`^(?:${set})$`, 'iu'));
    this.edge = this.add(
      sets.map(() => false),
      true,
      0,
    );
  }

  get(id: number): PatternSymbol {
    return this.symbols[id] as PatternSymbol;
  }

  get setCount(): number {
    return this.tests.length;
  }

  /** For a whole character. */
  of(character: string): number {
    const known = this.others.get(character);
    if (known) return known;
    const unit = character.charCodeAt(0);
    const id = this.add(
      this.tests.map((test) => test.test(character)),
      false,
      0,
    );
    if ((unit & 0xf800) === 0xd800) this.others.set(character, id);
    else this.ofUnit[unit] = id;
    return id;
  }

  /** The same character at a place where these looks hold. */
  withLooks(id: number, looks: number): number {
    if (looks === 0) return id;
    const pair = id * 2 ** maxLooks + looks;
    const known = this.ofPlace.get(pair);
    if (known) return known;
    const { sets, isEdge } = this.get(id);
    const added = this.add(sets, isEdge, looks);
    this.ofPlace.set(pair, added);
    return added;
  }

  private add(sets: readonly boolean[], isEdge: boolean, looks: number): number {
    const key = `${sets.map(Number).join('')} ${isEdge} ${looks}`;
    const known = this.ids.get(key);
    if (known !== undefined) return known;
    const id = this.symbols.length;
    this.symbols.push({ id, sets, isEdge, looks });
    this.ids.set(key, id);
    return id;
  }
}

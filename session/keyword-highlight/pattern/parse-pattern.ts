import { AppError } from '#core/errors/app-error.ts';

export type PatternNode =
  /** One character out of the set with this index. */
  | { kind: 'character'; set: number }
  | { kind: 'sequence'; parts: PatternNode[] }
  /** The earlier option is preferred. */
  | { kind: 'choice'; options: PatternNode[] }
  | { kind: 'repeat'; body: PatternNode; min: number; max: number; lazy: boolean }
  | { kind: 'edge'; side: 'start' | 'end' }
  | { kind: 'boundary'; negated: boolean }
  | { kind: 'look'; index: number; negated: boolean };

/** What must or must not stand before or after a place. */
export interface Look {
  ahead: boolean;
  body: PatternNode;
}

export interface ParsedPattern {
  root: PatternNode;
  /** Regular expressions for one character each. The first is that of word characters. */
  sets: string[];
  /** One that contains others comes after them. */
  looks: Look[];
}

export const patternFlags = 'giu';
export const maxLooks = 16;

const setSource =
  /\[(?:\\.|[^\]\\])*\]|\\(?:u\{[^}]*\}|u[dD][89abAB][\da-fA-F]{2}\\u[dD][c-fC-F][\da-fA-F]{2}|u.{4}|x..|c.|[pP]\{[^}]*\}|.)|[^\\]/suy;
const quantifier = /(?:([*+?])|\{(\d+)(,?)(\d*)\})(\??)/y;
const groupStart = /\((?:\?(?:(:)|(<?)([=!])|<[^>]*>))?/y;

/** Throws a SyntaxError for what is no regular expression, and an AppError for the little that is not supported. */
export function parsePattern(source: string): ParsedPattern {
  // Checks the syntax, so that only right patterns are read below.
  new RegExp(source, patternFlags);
  const sets = ['\\w'];
  const looks: Look[] = [];
  let at = 0;

  function take(expression: RegExp): RegExpExecArray | null {
    expression.lastIndex = at;
    const found = expression.exec(source);
    if (found) at = expression.lastIndex;
    return found;
  }

  function parseChoice(): PatternNode {
    const options = [parseSequence()];
    while (source[at] === '|') {
      at++;
      options.push(parseSequence());
    }
    return options.length === 1 ? (options[0] as PatternNode) : { kind: 'choice', options };
  }

  function parseSequence(): PatternNode {
    const parts: PatternNode[] = [];
    while (at < source.length && source[at] !== '|' && source[at] !== ')') parts.push(parseRepeated());
    return { kind: 'sequence', parts };
  }

  function parseRepeated(): PatternNode {
    const body = parseSingle();
    const found = take(quantifier);
    if (!found) return body;
    const [, sign, least, comma, most, lazy] = found;
    const min = sign ? Number(sign === '+') : Number(least);
    const max = sign ? (sign === '?' ? 1 : Infinity) : comma ? Number(most || Infinity) : min;
    return { kind: 'repeat', body, min, max, lazy: lazy === '?' };
  }

  function parseSingle(): PatternNode {
    const first = source[at];
    if (first === '(') return parseGroup();
    if (first === '^' || first === '$') {
      at++;
      return { kind: 'edge', side: first === '^' ? 'start' : 'end' };
    }
    const [set] = take(setSource) ?? unsupported();
    if (set === '\\b' || set === '\\B') return { kind: 'boundary', negated: set === '\\B' };
    // These refer to what a group has matched, and no bound is known for the time that they take.
    if (/^\\[1-9k]/.test(set)) unsupported();
    if (!sets.includes(set)) sets.push(set);
    return { kind: 'character', set: sets.indexOf(set) };
  }

  function parseGroup(): PatternNode {
    const [, , behind, sign] = take(groupStart) ?? unsupported();
    if (source[at] === '?') unsupported();
    const body = parseChoice();
    at++;
    if (!sign) return body;
    if (looks.length === maxLooks) unsupported();
    looks.push({ ahead: !behind, body });
    return { kind: 'look', index: looks.length - 1, negated: sign === '!' };
  }

  const root = parseChoice();
  return { root, sets, looks };
}

function unsupported(): never {
  throw new AppError('errors:validation.unsupportedPattern');
}

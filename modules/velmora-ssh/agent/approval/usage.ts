import { knownPrograms } from './known-programs.ts';
import { fits, isKind } from './value-kinds.ts';

/** What the arguments of a known program mean by one line of the table. */
export interface Reading {
  values: Value[];
  /** What it starts. */
  command: string[] | null;
  marks: string[];
}

export interface Value {
  kind: string;
  text: string;
}

interface Usage {
  /** What is neither an option nor an operand: "=", "...", "+opens". */
  marks: string[];
  options: Map<string, Option>;
  operands: Option[];
}

interface Option {
  /** Of its value, if it has one. */
  kind: string;
  /** "?", "*", "!". */
  count: string;
}

const usages = new Map<string, Usage[]>();
for (const [names, lines] of Object.entries(knownPrograms))
  for (const name of names.split(','))
    usages.set(name, [lines, name.includes(' ') ? [] : '--version!'].flat().map(readUsage));

function readUsage(line: string): Usage {
  const usage: Usage = { marks: [], options: new Map(), operands: [] };
  const tokens = line.split(' ').filter(Boolean);
  for (const token of tokens) {
    const option = /^(-[^:?!]+)([:?!]?)(.*)$/.exec(token);
    if (option) {
      const [, name = '', count = '', kind = ''] = option;
      const isCluster = !name.startsWith('--') && !tokens.includes('=');
      const names = isCluster ? [...name.slice(1)].map((letter) => `-${letter}`) : [name];
      for (const each of names) usage.options.set(each, { kind, count });
    } else if (/^([=|]|\.{3}|\+.+)$/.test(token)) {
      usage.marks.push(token);
    } else {
      const count = /[?*]$/.exec(token)?.[0] ?? '';
      usage.operands.push({ kind: count ? token.slice(0, -1) : token, count });
    }
  }
  // Misspelt, it would only make the program ask, for ever.
  const unknown = [...usage.options.values(), ...usage.operands].find(({ kind }) => kind && !isKind(kind));
  if (unknown) throw new Error(`No such kind of value: ${unknown.kind}`);
  return usage;
}

/**
 * One reading for each line of the table that the arguments agree with. None means that something there is unknown.
 */
export function readArguments(program: string, args: string[], outer?: Usage): Reading[] {
  return (usages.get(program) ?? []).flatMap((own) => {
    const usage = {
      ...own,
      options: new Map([...(outer?.options ?? []), ...own.options]),
      marks: [...own.marks, ...(outer?.marks.includes('=') ? ['='] : [])],
    };
    const found = separate(usage, args);
    if (!found) return [];
    if (!usage.marks.includes('...')) return assign(usage, found);
    const [subcommand, ...rest] = found.operands;
    if (!subcommand || !found.values.every(({ kind, text }) => fits(kind, text))) return [];
    return readArguments(`${program} ${subcommand}`, rest, usage);
  });
}

/** Tells options, by their names, from operands, as getopt does. Null: one of the options is unknown. */
function separate(usage: Usage, args: string[]) {
  const found = { names: [] as string[], values: [] as Value[], operands: [] as string[] };
  const takes = (wanted: string) => usage.operands.some(({ kind }) => kind === wanted);
  for (let at = 0; at < args.length; at++) {
    const arg = args[at] as string;
    if (!arg.startsWith('-') || arg === '-' || takes('anything')) {
      // What stands behind a subcommand or another program is its own affair.
      if (usage.marks.includes('...') || takes('command')) return { ...found, operands: args.slice(at) };
      found.operands.push(arg);
      continue;
    }
    const { names, attached } = readOption(usage, arg);
    if (!names.every((name) => usage.options.has(name))) return null;
    found.names.push(...names);
    const { kind = '', count } = usage.options.get(names.at(-1) ?? '') ?? {};
    if (attached !== undefined) found.values.push({ kind, text: attached });
    else if (kind && count !== '?') {
      const text = args[++at];
      // Some version of the program may take no value there: then it would be an option, or one more file.
      if (text === undefined || (/^-(?!\d+[a-z]?$)./i.test(text) && kind !== 'order')) return null;
      found.values.push({ kind, text });
    }
  }
  return found;
}

/** "-abc" are three options, "-n5" and "--lines=5" one with its value. */
function readOption({ options, marks }: Usage, text: string) {
  if (/^-\d+$/.test(text) && options.has('-#')) return { names: ['-#'], attached: undefined };
  if (marks.includes('=') || text.startsWith('--')) {
    const [, name = text, attached] = /^(--[^=]*)=(.*)$/s.exec(text) ?? [];
    return { names: [name], attached };
  }
  const letters = [...text.slice(1)];
  const end = letters.findIndex((letter) => options.get(`-${letter}`)?.kind) + 1 || letters.length;
  const names = letters.slice(0, end).map((letter) => `-${letter}`);
  return { names, attached: letters.slice(end).join('') || undefined };
}

type Separated = NonNullable<ReturnType<typeof separate>>;

/** Gives each word its kind. The order alone decides, so that nothing can pass for something more harmless. */
function assign(usage: Usage, { names, values: given, operands }: Separated): Reading[] {
  if ([...usage.options].some(([name, { count }]) => count === '!' && !names.includes(name))) return [];
  const values = [...given];
  const left = [...operands];
  let command: string[] | null = null;
  for (const { kind, count } of usage.operands) {
    if (kind === 'command') command = left.splice(0);
    const most = count === '*' ? Number.POSITIVE_INFINITY : 1;
    let taken = command?.length ?? 0;
    for (; taken < most && left[0] !== undefined && fits(kind, left[0], true); taken++) {
      values.push({ kind, text: left.shift() as string });
    }
    if (taken) continue;
    if (!count) return [];
    if (count === '?') break;
  }
  if (left.length || !values.every(({ kind, text }) => fits(kind, text))) return [];
  return [{ values, command, marks: usage.marks }];
}

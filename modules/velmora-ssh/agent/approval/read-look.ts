import { quoteForShell } from '#contract/quote-for-shell.ts';
import { longestCommand, readCommandLine } from './command-line.ts';
import { namesOfServices } from './known-programs.ts';
import { readArguments, type Value } from './usage.ts';
import { patternMark } from './value-kinds.ts';

/** A program that only looks, as it was understood. */
export interface Known {
  /** Of its lines in the table. */
  marks: string[];
  /** The programs that it is made of, the first one first: "sudo docker" in "sudo docker logs web". */
  programs: Program[];
}

export interface Program {
  name: string;
  /** For the shell: each in quotes, so that none can read it otherwise. */
  words: string[];
  /** It lies in a container. */
  isInside: boolean;
  values: Value[];
}

export type KnownLine = (Known & { joint: string; redirections: string })[];

const loop =
  /(?<=^|[;\n] *)for (\w+) in ([\w.:@/-]+(?: [\w.:@/-]+)*) ?[;\n]\s*do\s(.*?)[;\n][ \t]*done(?= *([;\n]|$))/gs;
const told = /(?<=^|[;\n] *)echo "([^"$\\`]*)\$\(([^()`]+)\)([^"\\`]*)"(?= *([;\n]|$))/g;

/** A loop over plain words, and an "echo" of what a command says, as the plain commands that do the same. */
function unfold(source: string): string {
  if (source.length > longestCommand) return source;
  const unfolded = source
    .replace(/(?<=^|[;\n] *)ls( -\w+)?(?= *([;\n]|$))/g, '$& ~')
    .replace(told, (_, before, command, behind) => {
      const rest = behind && ` | tr -d "\\n"; echo "${behind}"`;
      return `printf %s "${before}"; ${command}${rest}`;
    })
    .replace(loop, (_, name, words, body) => {
      const itself = new RegExp(`\\$({${name}}|${name}\\b)`, 'g');
      const each = words.split(' ').map((word: string) => body.replace(itself, word));
      return each.join('\n');
    });
  return unfolded === source ? source : unfold(unfolded);
}

/** A line of known programs alone. All else only the server's kernel can prove to be a look. */
export function readLook(source: string): KnownLine | null {
  const line: KnownLine = [];
  for (const { words, joint, redirections } of readCommandLine(unfold(source)) ?? []) {
    const known =
      redirections !== null &&
      readProgram(words.map(({ text, isPattern }) => (isPattern && text !== '[' ? patternMark : '') + text));
    if (!known || known.marks.includes('+opens')) return null;
    line.push({ ...known, joint, redirections });
  }
  return line.length ? line : null;
}

/** A program by the arguments that it really gets. What a look has started can look by itself, unless it needs a service. */
export function readProgram(
  [first = '', ...args]: string[],
  isStarted = false,
  isInside = false,
): Known | null {
  const name = first.replace(/^(\/usr(\/local)?)?\/s?bin\//, '');
  // In quotes "systemctl status" is one word, and no program with a subcommand.
  for (const { command, values, marks } of name.includes(' ') ? [] : readArguments(name, args)) {
    const isDocker = name === 'docker';
    const started = command && readProgram(command, isStarted && !isDocker, isInside || isDocker);
    const isKnown = command ? started : !isStarted || namesOfServices.test(name);
    // What a file in a container may hold nobody can tell.
    if (!isKnown || (isInside && values.some(({ kind }) => kind === 'file'))) continue;
    const words = args
      .slice(0, args.length - (command?.length ?? 0))
      .map(isStarted || isInside ? quoteForShell : writtenAnew);
    return {
      marks: [...marks, ...(started?.marks ?? [])],
      programs: [{ name, words, isInside, values }, ...(started?.programs ?? [])],
    };
  }
  return null;
}

/** A pattern stands for names of files, and is made of plain letters. */
export const writtenAnew = (text: string): string => {
  if (text.startsWith(patternMark)) return text.slice(patternMark.length).replace(/[^\w~./+:@,*?-]/g, '');
  const rest = text.replace(/^~(\/|$)/, '');
  return (rest === text ? '' : '~/') + quoteForShell(rest);
};

import { resolvePath } from './places.ts';

/** A command with its arguments as the shell will hand them over. */
export interface SimpleCommand {
  /** What stands between it and the command before it. */
  joint: Joint;
  words: Word[];
  /** Files that its output goes to, and that it reads its input from. */
  writes: Word[];
  reads: Word[];
  /** Within brackets or a loop, whose commands share their input and output. */
  isGrouped: boolean;
}

export type Joint = '' | ';' | '&&' | '||' | '|';

export interface Word {
  text: string;
  /** The shell puts the names of files in place of it. */
  isPattern: boolean;
  isQuoted: boolean;
  /** Beside a part that the shell looks up stands a quoted one that would be another pattern. */
  isMixed: boolean;
  /** Nothing stands in it that is known only when it runs. */
  isExact: boolean;
  /** Command lines within it, whose output stands in it. Where a variable or such output stands is a "\0". */
  inner: SimpleCommand[][];
  /** Those whose output the shell takes apart, and for patterns. */
  unquoted: SimpleCommand[][];
}

/** What these rules take the time for. */
export const longestCommand = 4000;

/**
 * Signs and letters of scripts that look like no others, beside ASCII. Everything invisible and whatever can pass for
 * something else is left out.
 */
const clearText =
  /^[\t\n\x20-\x7e°€…•←-⇿─-◿\p{Extended_Pictographic}À-ÖØ-öø-ÿ\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]*$/u;
/** Some signs have a mark behind them that makes them colourful. */
export const isClearText = (text: string): boolean => clearText.test(text.replaceAll('\ufe0f', ''));

/** Variables that tell nothing secret. */
const plainVariable =
  /\$(\?|(HOSTNAME|USER|HOME|PWD|SHELL|PATH)(?!\w)|\{(HOSTNAME|USER|HOME|PWD|SHELL|PATH)\})/y;
/** Of all loops together. */
const mostRounds = 100;
const mostDepth = 10;
/** Characters in place of variables, and those of loops in each round: a short command can stand for millions. */
const mostInserted = 20_000;

/**
 * Reads a command line strictly: null unless every character of it means the same in every POSIX shell. There are no
 * background jobs or keywords here, but for "if", and loops over plain words, which are read once for each. A variable
 * may only be set where nothing can keep the shell from doing so.
 */
export function readCommandLine(source: string): SimpleCommand[] | null {
  if (source.length > longestCommand || !isClearText(source)) return null;
  try {
    return createReader(source).readLine(/$/y);
  } catch (error) {
    if (error instanceof NotUnderstood) return null;
    throw error;
  }
}

class NotUnderstood extends Error {}

function createReader(text: string) {
  let at = 0;
  /** With a plain value, as in a round of a loop, or the command line whose output they hold. */
  const variables = new Map<string, string | SimpleCommand[]>();
  let rounds = 0;
  let inserted = 0;
  let depth = 0;

  const next = (expected: RegExp): string | null => {
    expected.lastIndex = at;
    const found = expected.exec(text)?.[0] ?? null;
    at += found?.length ?? 0;
    return found;
  };

  const insert = (length: number) => {
    inserted += length;
    if (inserted > mostInserted) throw new NotUnderstood();
  };

  /** Up to what closes it. */
  function readLine(closing: RegExp): SimpleCommand[] {
    const commands: SimpleCommand[] = [];
    let joint: Joint = '';
    if (++depth > mostDepth) throw new NotUnderstood();
    for (;;) {
      next(/(?:\s|#.*)*/y);
      if (commands.length && (joint === '' || joint === ';') && next(closing) !== null) {
        depth--;
        return commands;
      }
      if (commands.length && joint === '') throw new NotUnderstood();
      const group = (depth === 1 && (joint === '' || joint === ';') && readAssignment()) || readGroup();
      if (group && joint === '|') throw new NotUnderstood();
      const [first, ...others] = group ?? [readCommand()];
      commands.push({ ...(first as SimpleCommand), joint }, ...others);
      next(/[ \t]+/y);
      const found = next(/&&|\|\||\|(?!&)|;(?!;)|\n/y) ?? '';
      joint = found === '\n' ? ';' : (found as Joint);
    }
  }

  /** "x=$(nproc)" or "x=5", of names that change nothing for the shell or a program. Reads like "echo" with the value. */
  function readAssignment(): SimpleCommand[] | null {
    const name = next(/(?:[a-z]\w*|PID)=/y)?.slice(0, -1);
    if (name === undefined) return null;
    const value = readWord();
    const isAlone = next(/(?=[ \t]*(?:;|\n|&&|$))/y) !== null;
    const [output, ...others] = value.inner;
    const isOutput = value.text === '\0' && output && !others.length;
    if (!isAlone || /_proxy/.test(name) || !(isOutput || isPlainValue(value))) throw new NotUnderstood();
    variables.set(name, isOutput ? output : value.text);
    return [echoOf([{ ...value, isPattern: false, unquoted: [] }])];
  }

  /** "{ ...; }", "( ... )", "if ...; then ...; fi" and "for x in a b; do ...; done". Null where none begins. */
  function readGroup(): SimpleCommand[] | null {
    const commands: SimpleCommand[] = [];
    const loop = next(/for[ \t]+[a-z]\w*[ \t]+in(?=[ \t])/y);
    if (loop) {
      // Programs take an address from it.
      if (/_proxy/.test(loop)) throw new NotUnderstood();
      const values: string[] = [];
      const patterns: Word[] = [];
      while (next(/[ \t]+/y) && !/[;\n]/.test(text[at] ?? '')) {
        const word = readWord();
        const { text: value, isQuoted, isPattern } = word;
        if (isPattern) patterns.push(word);
        if ((isQuoted && /[*?[]/.test(value)) || !/^([\w./:@%+-]+|\/[\w./:@%+*?[\]-]+)$/.test(value))
          throw new NotUnderstood();
        values.push(value);
      }
      rounds += values.length;
      if (!next(/[ \t]*[;\n]\s*do(?=\s)/y) || !values.length || rounds > mostRounds)
        throw new NotUnderstood();
      // The shell looks them up, whether they are used or not.
      if (patterns.length) commands.push(echoOf(patterns));
      const start = at;
      const [, name = ''] = loop.split(/[ \t]+/);
      for (const value of values) {
        at = start;
        variables.set(name, value);
        commands.push(...readLine(/done(?![^\s;|&<>)])/y));
        insert(at - start);
      }
      variables.delete(name);
    } else if (next(/if(?=\s)/y)) {
      commands.push(...readLine(/then(?=\s)/y));
      do commands.push(...readLine(/else(?=\s)|fi(?![^\s;|&<>)])/y));
      while (!text.startsWith('fi', at - 2));
    } else if (next(/\{(?=\s)/y)) commands.push(...readLine(/\}(?![^\s;|&<>)])/y));
    else if (next(/\((?!\()/y)) commands.push(...readLine(/\)/y));
    else return null;
    const { writes, reads, words } = readParts();
    if (words.length || reads.length) throw new NotUnderstood();
    return commands.map((command) => ({
      ...command,
      joint: command.joint || ';',
      writes: [...command.writes, ...writes],
      isGrouped: true,
    }));
  }

  function readCommand(): SimpleCommand {
    const parts = readParts();
    if (!parts.words.length) throw new NotUnderstood();
    return { joint: '', isGrouped: false, ...parts };
  }

  function readParts(): Pick<SimpleCommand, 'words' | 'writes' | 'reads'> {
    const words: Word[] = [];
    const writes: Word[] = [];
    const reads: Word[] = [];
    let isParted = false;
    for (;;) {
      next(/(?:[ \t]|\\\n)+(?:#.*)?/y);
      const isEnd = at === text.length || /[\n;|&)]/.test(text[at] as string);
      // A shell that doesn't know "&>" ends the command at the "&", and runs it beside the next one.
      if (isParted && (!isEnd || words[0]?.text === 'cd')) throw new NotUnderstood();
      if (next(/(?:2>&1|1?>&2)(?![^\s;|&)])/y)) continue;
      const redirection = next(/(?:[12]?>>?|&>|<)(?![<>&|(])/y);
      if (redirection) {
        next(/[ \t]+/y);
        (redirection === '<' ? reads : writes).push(readWord());
        isParted = redirection === '&>';
      } else if (isEnd) return { words: words.map(withDate).map(withNumber), writes, reads };
      else words.push(readWord());
    }
  }

  function readWord(): Word {
    const word: Word = {
      text: '',
      isPattern: false,
      isQuoted: false,
      isMixed: false,
      isExact: true,
      inner: [],
      unquoted: [],
    };
    const start = at;
    let hasQuotedPattern = false;
    for (; at < text.length && !/[\s;|&<>)]/.test(text[at] as string); ) {
      const character = text[at] as string;
      if (character === "'") {
        const quoted = next(/'[^']*'/y);
        if (!quoted) throw new NotUnderstood();
        word.text += quoted.slice(1, -1);
        word.isQuoted = true;
        hasQuotedPattern ||= /[*?[]/.test(quoted);
      } else if (character === '"') {
        const from = at++;
        readDoubleQuotes(word);
        hasQuotedPattern ||= /[*?[]/.test(text.slice(from, at));
      } else if (character === '\\') {
        // A letter needs no backslash: one there only hides a word.
        const escaped = next(/\\[!-/:-@[-`{-~ ]/y);
        if (!escaped) throw new NotUnderstood();
        word.text += escaped[1];
        word.isQuoted = true;
        hasQuotedPattern ||= /[*?[]/.test(escaped);
      } else if (character === '$') {
        // What isn't known may become several words, and patterns.
        const before = word.text;
        const found = readDollar(word);
        if (found !== 'known') {
          word.isPattern = true;
          if (found !== 'unknown') word.unquoted.push(found);
        }
        // A name that the pattern of a loop has found becomes several words at its blanks.
        else if (/[*?[]/.test(word.text.slice(before.length))) {
          word.text = `${before}\0`;
          word.isPattern = true;
        }
      } else if (next(/\{\}/y)) word.text += '{}';
      else if (/[`({}]/.test(character) || (character === '#' && at === start)) throw new NotUnderstood();
      else if (character === '~' && at === start && !/^~(?=\/|[\s;|&<>)]|$)/.test(text.slice(at, at + 2)))
        throw new NotUnderstood();
      else {
        if (/[*?[]/.test(character)) word.isPattern = true;
        word.text += character;
        at++;
      }
    }
    // In front of a redirection a number is no word but says what is redirected, and some shells read on behind "[[".
    const raw = text.slice(start, at);
    const isOdd = raw === '[[' || (/^\d+$/.test(raw) && /^&?[<>]/.test(text.slice(at, at + 2)));
    if (at === start || isOdd) throw new NotUnderstood();
    word.isMixed = hasQuotedPattern && (word.isPattern || !word.isExact);
    return word;
  }

  function readDoubleQuotes(word: Word): void {
    word.isQuoted = true;
    while (text[at] !== '"') {
      const plain = next(/[^"\\$`]+|\\["\\$`]|\\(?![\n"\\$`])|\$(?=")/y);
      if (plain) word.text += plain.length === 2 && plain[0] === '\\' ? plain[1] : plain;
      else if (text[at] === '$') readDollar(word);
      else throw new NotUnderstood();
    }
    at++;
  }

  /** Gives the commands whose output will stand there, if there are any. */
  function readDollar(word: Word): 'known' | 'unknown' | SimpleCommand[] {
    const start = at;
    const value = variables.get(next(/\$(\w+|\{\w+\})/y)?.replace(/\W/g, '') ?? '');
    if (Array.isArray(value)) {
      // Judged where it was set. Only these tell something about the word.
      if (tellsNumbers(value) || tellsDate(value)) word.inner.push(value);
      word.text += '\0';
      word.isExact = false;
      return value;
    }
    if (value !== undefined) {
      insert(value.length);
      word.text += value;
      word.isExact &&= !/[*?[]/.test(value);
      return 'known';
    }
    at = start;
    word.text += '\0';
    word.isExact = false;
    if (next(plainVariable)) return 'unknown';
    if (!next(/\$\((?!\()/y)) throw new NotUnderstood();
    const line = readLine(/\)/y);
    word.inner.push(line);
    return line;
  }

  return { readLine };
}

/**
 * In place of "$(pidof nginx)" any number may stand, but where nothing of the kind runs there is no word at all: only at
 * the end no other one takes its part then.
 */
function withNumber(word: Word, at: number, { length }: Word[]): Word {
  const { text, inner } = word;
  const isSafe = (text === '\0' && at === length - 1) || /^\/proc\/\0(\/\w+)*$/.test(text);
  return isSafe && inner.some(tellsNumbers)
    ? { ...word, text: text.replace('\0', anyNumber), isPattern: false, isExact: true }
    : word;
}

/** Too great for one that says how often or how long: there it may be missing, too, and then there is no end. */
export const anyNumber = '99999';

const numbers =
  /^((pidof( -s)?|pgrep( -[fonx]| -d,)*) [\w.][\w.-]*|docker ps -[al]*q[al]*|systemctl show (-p MainPID --value|--value -p MainPID) [\w@][\w.@-]*)$/;
const firstOfThem = /^(head (-n ?|-)1|awk \{ ?print \$1 ?\}|cut -d {2}-f ?1)$/;

/** Of processes or containers, if there are any. */
export const tellsNumbers = ([command, ...others]: SimpleCommand[]): boolean =>
  command !== undefined &&
  numbers.test(textOf([command])) &&
  others.every((other) => other.joint === '|' && firstOfThem.test(textOf([other])));

/**
 * A date never looks like an option, and is always there but where "-d" names one that this "date" doesn't know. For a
 * file's name it is what a pattern is.
 */
function withDate(word: Word): Word {
  const { text, inner } = word;
  const [form, ...others] = inner.map((line) => date.exec(textOf(line))?.[1]);
  if (!form || others.length || text.split('\0').length > 2 || (word.isPattern && /[*?[]/.test(text)))
    return word;
  const mayBeEmpty = text === '\0' && inner.some((line) => / -d /.test(textOf(line)));
  const isOneWord = !word.isPattern || !(mayBeEmpty || / |%[eAB]/.test(form));
  return isOneWord
    ? { ...word, text: text.replace('\0', form.replace(/%\w/g, '*')), isPattern: false }
    : word;
}

export const tellsDate = (line: SimpleCommand[]): boolean => date.test(textOf(line));

const date = /^date(?: -u)?(?: -d [\w ]+)? \+((?:%[YmdHMSFTyBbaAe][\w:./ -]*)+)$/;

const textOf = ([command, ...others]: SimpleCommand[]): string =>
  others.length ? '' : (command?.words.map(({ text }) => text).join(' ') ?? '');

export const plainWord = (text: string, isQuoted = true): Word => ({
  text,
  isPattern: false,
  isQuoted,
  isMixed: false,
  isExact: true,
  inner: [],
  unquoted: [],
});

const echoOf = (words: Word[]): SimpleCommand => ({
  joint: '',
  isGrouped: false,
  words: [plainWord('echo', false), ...words],
  writes: [],
  reads: [],
});

const isPlainValue = ({ text, inner }: Word): boolean => !inner.length && /^[\w./:@%+-]+$/.test(text);

/** Quotes, patterns and folders around the name of a program only hide it. */
export function nameOf({ text, isPattern, isQuoted }: Word): string | null {
  if (isPattern || isQuoted) return text === '[' && !isQuoted ? text : null;
  return text.replace(/^(\/usr(\/local)?)?\/s?bin\//, '');
}

/** Each command with the folders that the shell may be in then. */
export function* withFolders(line: SimpleCommand[], start: string[]) {
  let possible = start;
  let folders = start;
  for (const [at, command] of line.entries()) {
    const { joint, words } = command;
    if (joint === ';' || joint === '||') folders = possible;
    const before = joint === '|' ? (line[at - 1] ?? null) : null;
    yield { command, folders, before, isPiped: before !== null || line[at + 1]?.joint === '|' };
    const target = words[1];
    if (words[0]?.text !== 'cd' || !target) continue;
    const entered = folders.map((folder) => resolvePath(folder, target.text));
    possible = [...new Set([...possible, ...entered])];
    folders = joint === '||' ? possible : [...new Set(entered)];
  }
}

/** A command with its arguments as the shell will hand them over. */
export interface SimpleCommand {
  /** What stands between it and the command before it. */
  joint: Joint;
  words: Word[];
  /** Files that its output goes to, and that it reads its input from. */
  writes: Word[];
  reads: Word[];
  /** Where its output and input go, as every shell understands it: null where that is more than "/dev/null". */
  redirections: string | null;
}

type Joint = '' | ';' | '&&' | '||' | '|';

export interface Word {
  /** A "\0" in it stands for a fact that the shell looks up, such as the date. */
  text: string;
  /** The shell puts the names of files in place of it. */
  isPattern: boolean;
  isQuoted: boolean;
}

/** What these rules take the time for. */
const longestCommand = 4000;

/**
 * Signs and letters of scripts that look like no others, beside ASCII. Everything invisible and whatever can pass for
 * something else is left out.
 */
const clearText =
  /^[\t\n\x20-\x7e°€…•←-⇿─-◿\p{Extended_Pictographic}À-ÖØ-öø-ÿ\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]*$/u;
/** Some signs have a mark behind them that makes them colourful. */
const isClearText = (text: string): boolean => clearText.test(text.replaceAll('\ufe0f', ''));

const dateFormat = (others: string) => `%[YmdHbBaAFTs](%-?[A-Za-z]|[${others}])*`;
/** What these print is one word, or a date: it begins with a letter or a number and tells nothing secret. */
const plainFact = new RegExp(
  String.raw`\$\((hostname|whoami|nproc|uname -[rsm]|date( -u)?( \+${dateFormat('T_:/.-')}| (\+'|'\+)${dateFormat(' T_:/.-')}')?)\)`,
  'y',
);

/**
 * Reads a command line strictly: null unless every character of it means the same in every POSIX shell. Whatever only
 * the running shell knows is left out: variables, loops, conditions, groups, and the output of commands among the words
 * of others. Looks hardly need them, and each of them can make another command of what stands there.
 */
export function readCommandLine(source: string): SimpleCommand[] | null {
  if (source.length > longestCommand || !isClearText(source)) return null;
  try {
    return createReader(source).readLine();
  } catch (error) {
    if (error instanceof NotUnderstood) return null;
    throw error;
  }
}

class NotUnderstood extends Error {}

function createReader(text: string) {
  let at = 0;

  const next = (expected: RegExp): string | null => {
    expected.lastIndex = at;
    const found = expected.exec(text)?.[0] ?? null;
    at += found?.length ?? 0;
    return found;
  };

  function readLine(): SimpleCommand[] {
    const commands: SimpleCommand[] = [];
    let joint: Joint = '';
    for (;;) {
      next(/(?:\s|#.*)*/y);
      if (commands.length && (joint === '' || joint === ';') && at === text.length) return commands;
      if (commands.length && joint === '') throw new NotUnderstood();
      commands.push({ joint, ...readCommand() });
      next(/[ \t]+/y);
      const found = next(/&&|\|\||\|(?!&)|;(?!;)|\n/y) ?? '';
      joint = found === '\n' ? ';' : (found as Joint);
    }
  }

  function readCommand(): Omit<SimpleCommand, 'joint'> {
    const words: Word[] = [];
    const writes: Word[] = [];
    const reads: Word[] = [];
    let redirections = '';
    for (;;) {
      next(/(?:[ \t]|\\\n)+(?:#.*)?/y);
      const copied = next(/(?:2>&1|1?>&2)(?![^\s;|&)])/y);
      if (copied) {
        redirections += ` ${copied}`;
        continue;
      }
      const redirection = next(/(?:[12]?>>?|<)(?![<>&|(])/y);
      if (redirection) {
        next(/[ \t]+/y);
        (redirection === '<' ? reads : writes).push(readWord());
        redirections += ` ${redirection}/dev/null`;
      } else if (at < text.length && !/[\n;|&]/.test(text[at] as string)) words.push(readWord());
      else if (words.length) {
        const isPlain = [...writes, ...reads].every((word) => word.text === '/dev/null');
        return { words, writes, reads, redirections: isPlain ? redirections : null };
      } else throw new NotUnderstood();
    }
  }

  function readWord(): Word {
    const word: Word = { text: '', isPattern: false, isQuoted: false };
    const start = at;
    for (; at < text.length && !/[\s;|&<>)]/.test(text[at] as string); ) {
      const character = text[at] as string;
      if (character === "'") {
        const quoted = next(/'[^']*'/y);
        if (!quoted) throw new NotUnderstood();
        word.text += quoted.slice(1, -1);
        word.isQuoted = true;
      } else if (character === '"') readDoubleQuotes(word);
      else if (character === '\\') {
        // A letter needs no backslash: one there only hides a word.
        const escaped = next(/\\[!-/:-@[-`{-~ ]/y);
        if (!escaped) throw new NotUnderstood();
        word.text += escaped[1];
        word.isQuoted = true;
      } else if (next(/\{\}/y)) word.text += '{}';
      // Behind "=" and ":", too, some shells put a home directory in its place.
      else if (next(/(?<![=:])~(?=[/\s;|&<>)]|$)|(?<=\w)~/y)) word.text += '~';
      else if (/[$`({}~]/.test(character) || (character === '#' && at === start)) throw new NotUnderstood();
      else {
        if (/[*?[]/.test(character)) word.isPattern = true;
        word.text += character;
        at++;
      }
    }
    // In front of a redirection a number says what is redirected, some read on behind "[[", and to some ".?/" is "../".
    const raw = text.slice(start, at);
    const isOdd = raw === '[[' || (/^\d+$/.test(raw) && /^&?[<>]/.test(text.slice(at, at + 2)));
    const mayLeadUp = word.isPattern && /(^|\/)\.+[*?[].*\//.test(word.text);
    if (at === start || isOdd || mayLeadUp) throw new NotUnderstood();
    if (!raw.startsWith('~')) word.text = noHome(word.text);
    return word;
  }

  function readDoubleQuotes(word: Word): void {
    word.isQuoted = true;
    at++;
    while (text[at] !== '"') {
      const plain = next(/[^"\\$`]+|\\["\\$`]|\\(?![\n"\\$`])|\$(?=")/y);
      if (plain) word.text += plain.length === 2 && plain[0] === '\\' ? plain[1] : plain;
      else if (next(plainFact)) word.text += word.text ? '\0' : '0\0';
      else throw new NotUnderstood();
    }
    at++;
  }

  return { readLine };
}

/** In quotes, or within an option, "~" is a name like any other. */
const noHome = (text: string): string => text.replace(/^~/, './~');

/** A command with its arguments as the shell will hand them over. */
export interface SimpleCommand {
  /** What stands between it and the command before it: ";", "&&", "||", "|" or nothing. */
  joint: string;
  words: Word[];
  /** Files that its output goes to, and that it reads its input from. */
  writes: Word[];
  reads: Word[];
  /** Where its output and input go, as every shell understands it: null where that is more than "/dev/null". */
  redirections: string | null;
}

export interface Word {
  text: string;
  /** The shell puts the names of files in place of it. */
  isPattern: boolean;
  isQuoted: boolean;
}

/** What these rules take the time for. */
export const longestCommand = 4000;

/**
 * A part of a word: in quotes, behind a backslash, or as it stands. A letter needs no backslash: one there only hides a
 * word. Behind "=" and ":", too, some shells put a home directory in place of "~".
 */
const part =
  /'([^']*)'|"((?:[^"\\$`]|\\["\\$`]|\\(?![\n"\\$`])|\$(?="))*)"|\\([!-/:-@[-`{-~ ])|((?:[^\s;|&<>()'"\\$`{}~]|\{\}|(?<![=:])~(?=[/\s;|&<>)]|$)|(?<=\w)~)+)/y;

/**
 * Reads a command line strictly: null unless every character of it means the same in every POSIX shell. Whatever only
 * the running shell knows is left out: variables, loops, conditions, groups, and the output of commands among the words
 * of others. Looks hardly need them, and each of them can make another command of what stands there.
 */
export function readCommandLine(text: string): SimpleCommand[] | null {
  if (text.length > longestCommand) return null;
  let at = 0;
  const next = (expected: RegExp): string | null => {
    expected.lastIndex = at;
    const found = expected.exec(text)?.[0] ?? null;
    at += found?.length ?? 0;
    return found;
  };

  function readCommand(joint: string): SimpleCommand | null {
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
        redirections += ` ${redirection}/dev/null`;
      } else if (/^[\n;|&]?$/.test(text[at] ?? '')) break;
      const word = readWord();
      if (!word) return null;
      (redirection === '<' ? reads : redirection ? writes : words).push(word);
    }
    const isPlain = [...writes, ...reads].every((word) => word.text === '/dev/null');
    return words.length ? { joint, words, writes, reads, redirections: isPlain ? redirections : null } : null;
  }

  function readWord(): Word | null {
    const word: Word = { text: '', isPattern: false, isQuoted: false };
    const start = at;
    for (;;) {
      part.lastIndex = at;
      const [whole = '', single, double, escaped, plain = ''] = part.exec(text) ?? [];
      if (!whole) break;
      at += whole.length;
      word.text += single ?? double?.replace(/\\(["\\$`])/g, '$1') ?? escaped ?? plain;
      word.isQuoted ||= !plain;
      word.isPattern ||= /[*?]|\[(?!\w\])/.test(plain);
    }
    // In front of a redirection a number says what is redirected, some read on behind "[[", and to some ".?/" is "../".
    const raw = text.slice(start, at);
    const isOdd = /^(#.*|\[\[|)$/s.test(raw) || (/^\d+$/.test(raw) && /^&?[<>]/.test(text.slice(at, at + 2)));
    const mayLeadUp = word.isPattern && /(^|\/)\.+[*?[].*\//.test(word.text);
    if (isOdd || mayLeadUp || !/^[\s;|&<>)]?$/.test(text[at] ?? '')) return null;
    // In quotes, or within an option, "~" is a name like any other.
    if (!raw.startsWith('~')) word.text = word.text.replace(/^~/, './~');
    return word;
  }

  const commands: SimpleCommand[] = [];
  for (let joint = ''; ; ) {
    next(/(?:\s|#.*)*/y);
    if (joint === ';' && at === text.length) return commands;
    const command = readCommand(joint);
    if (!command) return null;
    commands.push(command);
    joint = (next(/&&|\|\||\|(?!&)|;(?!;)|\n/y) ?? '').replace('\n', ';');
    if (!joint) return at === text.length ? commands : null;
  }
}

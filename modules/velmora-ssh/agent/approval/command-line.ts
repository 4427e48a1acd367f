/** A command with its arguments as the shell will hand them over. */
export interface SimpleCommand {
  words: Word[];
  /** Files that its output goes to, and that it reads its input from. */
  writes: Word[];
  reads: Word[];
}

export interface Word {
  text: string;
  /** The shell puts the names of files in place of it. */
  isPattern: boolean;
  isQuoted: boolean;
}

export interface CommandLine {
  commands: SimpleCommand[];
  /** Nothing but commands joined by "|", "&&" and "||". */
  isPlain: boolean;
}

const lengthLimit = 4000;

/**
 * Letters of scripts that look like no others, beside ASCII. Everything invisible and whatever can pass for
 * something else is left out.
 */
const clearText =
  /^[\t\n\x20-\x7eÀ-ÖØ-öø-ÿ\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]*$/u;

/**
 * Reads a command line strictly: null unless every character of it means the same in every POSIX shell, and nothing
 * is decided only when it runs. There are no variables, substitutions, groups, keywords or background jobs here.
 */
export function readCommandLine(source: string): CommandLine | null {
  // Other blanks are letters to a shell.
  const text = source.replace(/^[ \t\n]+|[ \t\n]+$/g, '');
  if (!text || text.length > lengthLimit || !clearText.test(text)) return null;
  try {
    return parse(text);
  } catch (error) {
    if (error instanceof NotUnderstood) return null;
    throw error;
  }
}

class NotUnderstood extends Error {}

function parse(text: string): CommandLine {
  const commands: SimpleCommand[] = [];
  let command: SimpleCommand = { words: [], writes: [], reads: [] };
  let isPlain = true;
  let at = 0;

  const next = (expected: string): boolean => {
    if (!text.startsWith(expected, at)) return false;
    at += expected.length;
    return true;
  };
  const endCommand = () => {
    if (!command.words.length) throw new NotUnderstood();
    commands.push(command);
    command = { words: [], writes: [], reads: [] };
  };
  const skipBlanks = () => {
    while (text[at] === ' ' || text[at] === '\t') at++;
  };
  const readTarget = (): Word => {
    skipBlanks();
    const [word, end] = readWord(text, at);
    at = end;
    return word;
  };

  for (skipBlanks(); at < text.length; skipBlanks()) {
    const redirection = /^(?:([12]?)>(?:&([12])(?![^\s;|&])|>?)|<)(?![<>&|(])/.exec(text.slice(at, at + 8));
    if (redirection) {
      at += redirection[0].length;
      isPlain = false;
      // "2>&1" leads to where the other output goes.
      if (redirection[2]) continue;
      (redirection[0] === '<' ? command.reads : command.writes).push(readTarget());
    } else if (next('&&') || next('||')) {
      endCommand();
      while (/\s/.test(text[at] ?? '')) at++;
      if (at === text.length) throw new NotUnderstood();
    } else if (next('|')) {
      endCommand();
      if (text[at] === '&') throw new NotUnderstood();
      while (/\s/.test(text[at] ?? '')) at++;
      if (at === text.length) throw new NotUnderstood();
    } else if (next(';') || next('\n')) {
      endCommand();
      isPlain = false;
      while (/\s/.test(text[at] ?? '')) at++;
    } else {
      const [word, end] = readWord(text, at);
      command.words.push(word);
      at = end;
    }
  }
  if (command.words.length || !commands.length) endCommand();
  else if (command.writes.length || command.reads.length) throw new NotUnderstood();
  return { commands, isPlain };
}

const endsWord = /[\s;|&<>]/;

function readWord(text: string, start: number): [Word, number] {
  const word: Word = { text: '', isPattern: false, isQuoted: false };
  let at = start;
  for (; at < text.length && !endsWord.test(text[at] as string); at++) {
    const character = text[at] as string;
    if (character === "'") {
      const end = text.indexOf("'", at + 1);
      if (end < 0) throw new NotUnderstood();
      word.text += text.slice(at + 1, end);
      word.isQuoted = true;
      at = end;
    } else if (character === '"') {
      at = readDoubleQuotes(text, at + 1, word);
    } else if (character === '\\') {
      at++;
      // A letter needs no backslash: one there only hides a word.
      if (!/[!-/:-@[-`{-~ ]/.test(text[at] ?? '')) throw new NotUnderstood();
      word.text += text[at];
      word.isQuoted = true;
    } else if (character === '{' && text.startsWith('{}', at)) {
      word.text += '{}';
      at++;
    } else if (/[$`(){}]/.test(character) || (character === '#' && at === start)) {
      throw new NotUnderstood();
    } else if (character === '~' && at === start && !/^~(?=\/|[\s;|&<>]|$)/.test(text.slice(at, at + 2))) {
      throw new NotUnderstood();
    } else {
      if (/[*?[]/.test(character)) word.isPattern = true;
      word.text += character;
    }
  }
  if (at === start) throw new NotUnderstood();
  return [word, at];
}

/** Gives the place of the closing quote. */
function readDoubleQuotes(text: string, start: number, word: Word): number {
  word.isQuoted = true;
  for (let at = start; at < text.length; at++) {
    const character = text[at] as string;
    if (character === '"') return at;
    if (character === '\\' && /["\\$`]/.test(text[at + 1] ?? '')) {
      at++;
      word.text += text[at];
    } else if (character === '`' || (character === '$' && text[at + 1] !== '"')) {
      throw new NotUnderstood();
    } else if (character === '\\' && text[at + 1] === '\n') {
      throw new NotUnderstood();
    } else {
      word.text += character;
    }
  }
  throw new NotUnderstood();
}

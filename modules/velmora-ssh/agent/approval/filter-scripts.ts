/** Scripts of awk and sed that pick and print. In them, too, only what is known passes. */

const awkFunctions = /^(length|substr|split|int)$/;
const awkStatements = /^(print|printf|if|else|for|in)$/;
/**
 * They reach out of the script, or make it something that these rules can't follow. By the formats of numbers some read
 * the memory, with all variables of the user in it.
 */
const foreign =
  /^(while|do|next|nextfile|exit|delete|return|break|continue|function|func|getline|system|close|fflush|load|include|switch|eval|extension|namespace|ENVIRON|ARGC|ARGV|PROCINFO|SYMTAB|FUNCTAB|OFMT|CONVFMT)$/;
/** Any other loop may never end. */
const awkLoop = /for\s*\(\s*\w+\s+in\s+\w+\s*\)/y;
const awkToken =
  /[ \t]+|"(?:[^"\\\n]|\\[^\n])*"|\d+(?:\.\d+)?|[A-Za-z_]\w*|\+\+|--|&&|\|\||[<>=!~+*%^-]=|[\n{}()[\];,$<>=!~+*%^?:/-]/y;
/**
 * What all versions take for the same set of characters: "[]/]" and "[[:alpha:]/]" end sooner for some than for others.
 * Each set may be read in one way only: a short script would else take hours.
 */
const characters = (end: string) =>
  `\\[(?!\\^?\\])(?:[^\\][${end}\\\\\\n]${end === ':' ? '' : '|\\[:[a-z]+:\\]'})+\\]`;
const patternPart = (end: string) => `(?:[^${end}\\\\\\n[]|\\\\[^\\n]|${characters(end)})*`;
/** By a place in it, as "%150$s", or from a file, some read the memory with it. */
const awkFormat = /[ \t]*"(?:[^"$*\\\n]|\\[nt"\\])*"[ \t]*[,;}\n]/y;
const awkPattern = new RegExp(`/${patternPart('/')}/`, 'y');

const startsAt = (pattern: RegExp, text: string, at: number): string | null => {
  pattern.lastIndex = at;
  return pattern.exec(text)?.[0] ?? null;
};

/** Awk can also write files, run programs, open connections, and read what no argument names. */
export function isPlainAwk(script: string): boolean {
  let braces = 0;
  /** For each open bracket, whether a statement follows behind it: "if (x) /a pattern/". */
  const brackets: boolean[] = [];
  /** What the last token was, as far as it tells whether a "/" divides or begins a pattern. */
  let last: 'value' | 'operator' | 'unclear' = 'operator';
  let word = '';
  let hasDivision = false;
  for (let at = 0; at < script.length; ) {
    const token = startsAt(awkToken, script, at);
    if (!token) return false;
    // Should some version take the division for the beginning of a pattern, its end would be in the middle of this text.
    if (hasDivision && /^".*\//.test(token)) return false;
    const start = at;
    at += token.length;
    if (/^[ \t]/.test(token)) continue;
    const before = word;
    word = '';
    if (/^["\d]/.test(token)) last = 'value';
    else if (/^\w/.test(token)) {
      const isStatement = awkStatements.test(token);
      const isFunction = awkFunctions.test(token);
      const isCall = startsAt(/[ \t]*\(/y, script, at);
      if (foreign.test(token) || (isCall && !isStatement && !isFunction)) return false;
      if (token === 'for' && !startsAt(awkLoop, script, start)) return false;
      // Within brackets a ">" is taken for a comparison, and outside of braces, too.
      if (/^printf?$/.test(token) && (brackets.length || braces < 1)) return false;
      if (token === 'printf' && !startsAt(awkFormat, script, at)) return false;
      // Behind "x in y" and a pattern the awk of BSDs begins another pattern, where others divide.
      last = isStatement ? 'operator' : isFunction || before === 'in' ? 'unclear' : 'value';
      word = token;
      // Behind "1" some take "/=" for the beginning of a pattern, too.
    } else if (token === '/' && (last !== 'value' || script[at] === '=')) {
      const pattern = last === 'operator' && !hasDivision && startsAt(awkPattern, script, start);
      if (!pattern) return false;
      at = start + pattern.length;
      last = 'unclear';
    } else {
      // Outside of brackets it is no comparison there but the name of a file.
      if (token === '>' && braces !== 0 && !brackets.length) return false;
      if (token === '/') hasDivision = true;
      if (token === '{') braces++;
      if (token === '}') braces--;
      if (token === '(') brackets.push(/^(if|for)$/.test(before));
      const isStatementNext = token === ')' && brackets.pop();
      if (isStatementNext || /^(\+\+|--)$/.test(token)) last = 'unclear';
      else last = /^[)\]]$/.test(token) ? 'value' : 'operator';
    }
  }
  return true;
}

const sedLine = `(?:\\d+|\\$|/${patternPart('/')}/)`;
const sedReplace = [...'/|#,']
  .map((end) => `s\\${end}${patternPart(end)}\\${end}(?:[^${end}\\\\\\n]|\\\\[^\\n])*\\${end}g?`)
  .join('|');
/** One command that prints, deletes or replaces. Others write files, read them, and run programs. */
const sedScript = new RegExp(`^(?:(?:${sedLine}(?:,${sedLine})?)?[pd]|${sedReplace})$`);
export const isPlainSed = (script: string): boolean => sedScript.test(script);

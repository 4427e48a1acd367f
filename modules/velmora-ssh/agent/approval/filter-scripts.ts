/** Scripts of awk, sed and jq that pick and print. In them, too, only what is known passes. */

const awkFunctions =
  /^(length|substr|index|match|split|sub|gsub|gensub|sprintf|tolower|toupper|int|sqrt|log|exp|strftime|systime|mktime|asorti?|and|or)$/;
const awkStatements = /^(print|printf|if|else|for|in|exit|next|delete)$/;
/**
 * They reach out of the script, or make it something that these rules can't follow. By the formats of numbers some read
 * the memory, with all variables of the user in it.
 */
const foreign =
  /^(while|do|function|func|getline|system|close|fflush|load|include|switch|eval|extension|ENVIRON|ARGC|ARGV|PROCINFO|SYMTAB|FUNCTAB|OFMT|CONVFMT)$/;
/** Loops that come to an end. One that sets its counter back meets the time limit of commands. */
const awkLoop =
  /for\s*\(\s*(\w+\s+in\s+\w+|(\w+)\s*=\s*[\w+-]+\s*;\s*\2\s*(<=?\s*(?!\d{6})[\w+-]+\s*;\s*\2\+\+|>=?\s*[\w+-]+\s*;\s*\2--))\s*\)/y;
const awkToken =
  /[ \t]+|"(?:[^"\\\n]|\\[^\n])*"|\d+(?:\.\d+)?|[A-Za-z_]\w*|\+\+|--|&&|\|\||[<>=!~+*%^-]=|[\n{}()[\];,$<>=!~+*%^?:/-]/y;
/**
 * What all versions take for the same set of characters: "[]/]" and "[[:alpha:]/]" end sooner for some than for others.
 * Each set may be read in one way only: a short script would else take hours.
 */
const characters = (end: string) =>
  `\\[(?!\\^?\\])(?:[^\\][${end}\\\\\\n]${end === ':' ? '' : '|\\[:[a-z]+:\\]'})+\\]`;
const patternPart = (end: string) => `(?:[^${end}\\\\\\n[]|\\\\[^\\n]|${characters(end)})*`;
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
      if (foreign.test(token) || (script[at] === '(' && !isStatement && !isFunction)) return false;
      if (token === 'for' && !startsAt(awkLoop, script, start)) return false;
      // Within brackets a ">" is taken for a comparison, and outside of braces, too.
      if (/^printf?$/.test(token) && (brackets.length || braces < 1)) return false;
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

const sedLine = `(?:\\d+(?:~\\d+)?|\\$|/${patternPart('/')}/I?)`;
const sedReplace = [...'/|#,:@!%_;']
  .map((end) => `s\\${end}${patternPart(end)}\\${end}(?:[^${end}\\\\\\n]|\\\\[^\\n])*\\${end}[gpIi\\d]*`)
  .join('|');
const sedCommand = new RegExp(
  `(?:${sedLine}(?:,[+~]?${sedLine})?)?[ \\t]*!?[ \\t]*(?:${sedReplace}|[pdPgGhHxnN=]|q\\d*|\\{)(?=[\\s;}]|$|(?<=\\{))`,
  'y',
);

/** Other commands of sed write files, read them, and run programs. */
export function isPlainSed(script: string): boolean {
  for (let at = 0; at < script.length; ) {
    const part = startsAt(/[\s;}]+/y, script, at) ?? startsAt(sedCommand, script, at);
    if (!part) return false;
    at += part.length;
  }
  return true;
}

const jqWords =
  /^(select|map|map_values|length|keys|values|sort|sort_by|group_by|unique|unique_by|min|max|min_by|max_by|add|any|all|has|contains|inside|startswith|endswith|test|match|capture|split|join|ascii_downcase|ascii_upcase|tostring|tonumber|tojson|fromjson|type|first|last|nth|reverse|to_entries|from_entries|with_entries|not|and|or|if|then|elif|else|end|as|empty|null|true|false|del|flatten|floor|round|index|ltrimstr|rtrimstr|gsub|sub|strings|numbers|arrays|objects|todate|fromdate|now|paths|csv|tsv|text|json|base64d|limit|try|catch)$/;

/** jq can also read the environment and other files. */
export function isPlainJq(script: string): boolean {
  if (/[$#]/.test(script)) return false;
  // A text with code in it is read like code.
  const code = script.includes('\\') ? script : script.replace(/"[^"]*"/g, '""');
  const words = code.replace(/([{,]\s*)\w+\s*:/g, '$1').match(/(?<!\.)\b[a-z_]\w*/gi) ?? [];
  return words.every((word) => jqWords.test(word));
}

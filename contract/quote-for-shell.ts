/** One word for a POSIX shell, whatever it holds. fish and csh read names without "!" and line feeds alike. */
export function quoteForShell(word: string): string {
  // A shell would drop it and act on another name.
  if (word.includes('\0')) throw new Error('A name holds a character that no command can take.');
  return `'${word.replaceAll("'", "'\\''")}'`;
}

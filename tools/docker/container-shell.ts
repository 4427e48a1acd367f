import { quoteForShell } from '#contract/quote-for-shell.ts';

/** Bash where the container has it. */
const innerCommand = 'command -v bash >/dev/null 2>&1 && exec bash || exec sh';

/** What the user would type for a shell in the container. Null when the id holds keys that the shell would obey. */
export const containerShellCommand = (id: string): string | null =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: those are looked for.
  /[\x00-\x1f\x7f-\x9f]/.test(id)
    ? null
    : `docker exec -it ${quoteForShell(id)} sh -lc ${quoteForShell(innerCommand)}`;

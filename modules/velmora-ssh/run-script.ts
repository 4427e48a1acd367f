import { createFailure, type Failure, toldByServer } from '#contract/failure.ts';
import { quoteForShell } from '#contract/quote-for-shell.ts';
import type { Connection } from './connection/connection.ts';
import { type AnswerOptions, type CommandResult, collectAnswer } from './run-command.ts';
import { answerMark, noShell, printMark, startReader } from './start-reader.ts';
import { encodeText } from './terminal/text-encoding.ts';

/** Where tools are that a shell without a login often doesn't find. */
export const furtherFolders =
  '/usr/local/bin:/usr/local/sbin:/usr/sbin:/sbin:/opt/homebrew/bin:/opt/bin:/snap/bin:/run/current-system/sw/bin';

/**
 * Runs a script in the server's /bin/sh, whatever shell the user has. Its arguments are $1, $2 and so on. The
 * script travels on standard input, so it shows in no list of processes; its commands have no input.
 */
export async function runScript(
  connection: Connection,
  script: string,
  args: (string | Buffer)[] = [],
  options: Pick<AnswerOptions, 'timeout' | 'encoding'> = {},
): Promise<CommandResult> {
  const encode = (text: string) => encodeText(text, options.encoding ?? 'utf-8');
  // Names of files are bytes, which need not be text.
  const words = args.map((arg) =>
    quoteForShell((typeof arg === 'string' ? encode(arg) : arg).toString('latin1')),
  );
  const rest = `
PATH=$PATH:${furtherFolders}
${printMark}; ${printMark} >&2
{
${script}
} </dev/null
`;
  const input = Buffer.concat([Buffer.from(`set -- ${words.join(' ')}`, 'latin1'), encode(rest)]);
  const channel = await startReader(connection, 'exec /bin/sh');
  const result = await collectAnswer(connection, channel, input, options);
  const { stdout, stderr, exitCode } = result;
  if (!stdout.includes(answerMark)) throw noShell(stderr || stdout);
  if (hasMore(stdout, '\n') || hasMore(stdout, '\0')) throw createFailure('The command says more than fits.');
  return { stdout: afterStart(stdout), stderr: afterStart(stderr).slice(-longestComplaint), exitCode };
}

/** Of 30,000 processes. Each line takes time of all sessions, and an answer of the greatest size could hold millions. */
const mostLines = 100_000;

function hasMore(text: string, mark: string): boolean {
  let count = 0;
  for (let at = text.indexOf(mark); at >= 0; at = text.indexOf(mark, at + 1))
    if (++count > mostLines) return true;
  return false;
}

/** It is searched for known words, which takes long in a text without end. */
const longestComplaint = 16_384;

const afterStart = (output: string) => output.slice(output.indexOf(answerMark) + answerMark.length);

/** Carries what a command said on its way out. */
export const commandFailure = (output: string): Failure =>
  createFailure('The command failed.', { code: toldByServer, theirWords: output.trim().slice(-1000) });

import type { ClientChannel } from 'ssh2';
import { failureWords } from '#contract/failure.ts';
import type { TerminalEncoding } from '#contract/ssh/connection.ts';
import type { Connection } from './connection/connection.ts';
import { terminate } from './connection/ssh2-internals.ts';
import { decodeText } from './terminal/text-encoding.ts';

export interface CommandResult {
  stdout: string;
  stderr: string;
  /** Null when a signal ended the command. */
  exitCode: number | null;
}

export interface AnswerOptions {
  timeout?: number | undefined;
  /** Of what programs say. Those of the system, such as Docker, always speak UTF-8. */
  encoding?: TerminalEncoding;
  /** Bytes. */
  largestAnswer?: number;
}

/** Runs a command that reads nothing. For short answers: more than `largestAnswer` is an error. */
export const runCommand = async (
  connection: Connection,
  command: string,
  options?: AnswerOptions,
): Promise<CommandResult> => collectAnswer(connection, await connection.exec(command), '', options);

/** Gives a program its whole input, and collects what it says to its end. */
export async function collectAnswer(
  { client }: Connection,
  channel: ClientChannel,
  input: string | Buffer,
  { timeout = 15_000, encoding = 'utf-8', largestAnswer = 8 * 1024 * 1024 }: AnswerOptions = {},
): Promise<CommandResult> {
  const { promise, resolve, reject } = Promise.withResolvers<CommandResult>();
  const stdout: Buffer[] = [];
  const stderr: Buffer[] = [];
  let size = 0;
  const collect = (parts: Buffer[]) => (data: Buffer) => {
    // A server may go on after the end.
    if (size > largestAnswer) return;
    parts.push(data);
    size += data.length + sizeOfPiece;
    if (size > largestAnswer) give(new Error('The command says more than fits.'));
  };
  const give = (error: Error) => {
    reject(error);
    // Closing alone would leave a command that hangs on the server, one more with each try.
    terminate(client, channel);
    channel.close();
  };
  const read = (parts: Buffer[]) => decodeText(Buffer.concat(parts), encoding);
  const timer = setTimeout(() => give(new Error(failureWords.commandTooSlow)), timeout);
  channel.on('data', collect(stdout)).on('error', reject);
  channel.stderr.on('data', collect(stderr));
  channel.on('close', (exitCode: number | null | undefined) => {
    if (exitCode === undefined) reject(new Error(failureWords.commandCutOff));
    else resolve({ stdout: read(stdout), stderr: read(stderr), exitCode });
  });
  channel.end(input);
  return promise.finally(() => clearTimeout(timer));
}

/** What each piece takes beside its content: a server may send single characters. */
const sizeOfPiece = 100;

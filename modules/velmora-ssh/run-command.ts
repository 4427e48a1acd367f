import { failureWords } from '#contract/failure.ts';
import type { Connection } from './connection/connection.ts';
import { terminate } from './connection/ssh2-internals.ts';

export interface CommandResult {
  stdout: string;
  stderr: string;
  /** Null when a signal ended the command. */
  exitCode: number | null;
}

interface CommandOptions {
  input?: string | Buffer;
  timeout?: number;
  /** Bytes. */
  largestAnswer?: number;
}

/** Runs a command to its end and collects what it says. For short answers: more than `largestAnswer` is an error. */
export async function runCommand(
  connection: Connection,
  command: string,
  { input = '', timeout = 15_000, largestAnswer = 8 * 1024 * 1024 }: CommandOptions = {},
): Promise<CommandResult> {
  const channel = await connection.exec(command);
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
    terminate(connection.client, channel);
    channel.close();
  };
  const timer = setTimeout(() => give(new Error(failureWords.commandTooSlow)), timeout);
  channel.on('data', collect(stdout)).on('error', reject);
  channel.stderr.on('data', collect(stderr));
  channel.on('close', (exitCode: number | null | undefined) => {
    if (exitCode === undefined) reject(new Error(failureWords.commandCutOff));
    else resolve({ stdout: join(stdout), stderr: join(stderr), exitCode });
  });
  channel.end(input);
  return promise.finally(() => clearTimeout(timer));
}

/** What each piece takes beside its content: a server may send single characters. */
const sizeOfPiece = 100;

const join = (parts: Buffer[]) => Buffer.concat(parts).toString();

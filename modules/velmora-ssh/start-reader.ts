import type { ClientChannel } from 'ssh2';
import { createFailure, type Failure, failureWords } from '#contract/failure.ts';
import type { Connection } from './connection/connection.ts';
import { RefusedRequest } from './connection/ssh2-internals.ts';
import { collectAnswer, runCommand } from './run-command.ts';

/** Stands before what a script of ours says. What comes earlier is from start-up files of the user's shell. */
export const answerMark = '\x1eanswer\n';
/** For any shell, also between single quotes. */
export const printMark = 'printf "\\036answer\\n"';

const answering = new WeakMap<Connection, Promise<void>>();

/**
 * Starts a program that reads what to do. An appliance may show its menu in place of whatever it is asked to run, and take
 * each letter for a choice. So nothing is sent before a shell of this server has answered, once for each connection.
 */
export async function startReader(connection: Connection, program: string): Promise<ClientChannel> {
  const answer = answering.get(connection) ?? hearShell(connection);
  answering.set(connection, answer);
  answer.catch(() => answering.delete(connection));
  // Both are under way at once, to save the round trips.
  const opening = connection.exec(program);
  await Promise.all([answer, opening]).catch((error) => {
    opening.then(discard, () => {});
    throw error;
  });
  const channel = await opening;
  // Start-up files that ask the user something take this for his answer, and not our first line.
  channel.write('\n');
  return channel;
}

/** Whether start-up files take the first line of what a program gets for the answer to a question. */
export async function losesFirstLine(connection: Connection): Promise<boolean> {
  const channel = await startReader(connection, `exec /bin/sh -c '${printMark}; exec cat'`);
  return (await collectAnswer(connection, channel, '')).stdout.endsWith(answerMark);
}

async function hearShell(connection: Connection): Promise<void> {
  const command = `exec /bin/sh -c '${printMark}'`;
  const { stdout, stderr } = await runCommand(connection, command, { largestAnswer: 1024 * 1024 });
  if (!stdout.includes(answerMark)) throw noShell(stderr || stdout);
}

/** Whether that is the server's answer. Any other failure tells nothing about it. */
export const runsNoScripts = (error: Error): boolean =>
  error instanceof RefusedRequest || error.message === failureWords.noShell;

export const noShell = (said: string): Failure =>
  createFailure(failureWords.noShell, { theirWords: said.slice(-1000).trim() });

function discard(channel: ClientChannel): void {
  channel.close();
  // It counts as open until all that it has sent is read.
  for (const stream of [channel, channel.stderr]) stream.resume();
}

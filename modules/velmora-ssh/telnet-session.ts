/*
 * Opens a terminal session to a Telnet host, directly or through jump hosts. The hops are opened
 * first and the stream is reached from the last one; only then is the session created, which from
 * there on closes both. A failure before that closes the hops here.
 */
import type { SessionMarks, TelnetConnection } from '#contract/ssh/connection.ts';
import type { Attempt } from './connection/attempt.ts';
import { hungUp, lossBy } from './connection/connect-failure.ts';
import { closeAll, openHops } from './connection/connection.ts';
import { startDeadline } from './connection/deadline.ts';
import { reach } from './connection/reach.ts';
import type { Session, Sessions } from './session.ts';
import { createTelnetLine } from './terminal/telnet-line.ts';

/** A Telnet host has no time-out of its own. */
const timeoutSec = 15;

export async function openTelnetSession(
  config: TelnetConnection & SessionMarks,
  attempt: Attempt,
  sessions: Sessions,
): Promise<Session> {
  const { cols, rows, encoding, backspaceMode } = config;
  const hops = await openHops(config.jumpHosts ?? [], attempt);
  // A missing port and port 0 both become 23.
  const server = { ...config, port: config.port || 23 };
  const deadline = startDeadline(server, timeoutSec);
  try {
    attempt.log(`connecting to ${server.host}:${server.port}`);
    const signal = AbortSignal.any([attempt.signal, deadline.signal]);
    const stream = await reach(server, hops.at(-1) ?? null, signal);
    const session = sessions.open({
      connection: null,
      size: { cols, rows },
      marks: config,
      encoding,
      backspaceMode,
      close() {
        stream.destroy();
        closeAll(hops);
      },
    });
    for (const { client } of hops) {
      client
        .on('error', (error) => session.end('transport-error', lossBy(error)))
        .on('close', () => session.end('transport-error', hungUp));
    }
    // A host that finishes in order causes 'end' before 'close', so the exit is reported first; a
    // 'close' without it is a loss.
    stream
      .on('error', (error) => session.end('transport-error', lossBy(error)))
      .on('end', () => session.end('remote-exit'))
      .on('close', () => session.end('transport-error', hungUp));
    session.terminal.connect(createTelnetLine(stream, { cols, rows }));
    return session;
  } catch (error) {
    closeAll(hops);
    throw error;
  } finally {
    // The limit is for connecting only, so it is lifted on success too.
    deadline.stop();
  }
}

/*
 * Connects through the jump hosts to the server, opens a session on that connection and ties the
 * ends of shell, connection and session together. A terminal's first shell is opened before the
 * session exists, so a failure leaves no session behind. In the other cases `openShellOnDemand`
 * replaces the session's `write` and `resize`, and their first use opens the shell. Loss of the
 * connection ends the session, and keep-alive times go out as latency events.
 */
import { type Failure, namedFailure } from '#contract/failure.ts';
import type { SessionMarks, SSHHostConnection } from '#contract/ssh/connection.ts';
import type { SessionEvents, SessionLatency } from '#contract/ssh/session.ts';
import type { Attempt } from './connection/attempt.ts';
import { type Connection, openConnection } from './connection/connection.ts';
import { startDeadline, unlessAborted } from './connection/deadline.ts';
import type { EventChannels } from './event-channels.ts';
import type { Session, Sessions } from './session.ts';
import { openShell, type Shell, type ShellOptions } from './terminal/shell.ts';
import { typeStartupCommand } from './terminal/startup-command.ts';

/**
 * Connects to a server. A terminal gets its shell at once and fails without one. Other sessions get theirs when
 * they turn into a terminal, so that a server without shells can still serve files.
 */
export async function openSSHSession(
  config: SSHHostConnection & SessionMarks,
  attempt: Attempt,
  sessions: Sessions,
  events: EventChannels<SessionEvents>,
): Promise<Session> {
  const { cols, rows, encoding, backspaceMode, startupCommand } = config;
  const connection = await openConnection([...(config.jumpHosts ?? []), config], attempt);
  const isTerminal = config.notificationPurpose === 'terminal';
  let shell = isTerminal ? await openFirstShell(config, connection, attempt) : null;
  const session = sessions.open({
    connection,
    close: connection.close,
    size: { cols, rows },
    marks: config,
    encoding,
    backspaceMode,
  });

  if (shell) {
    session.terminal.connect(shell.line);
    // Reads `shell` when the shell ends, not now. The handler below sets it to null right after
    // closing it, so that this close does not end the session.
    shell.ended.then(() => shell && session.end(endOf(shell)));
    // Closed by the user while something else runs over the connection, which goes on.
    session.next.then((next) => {
      if (next) return;
      shell?.close();
      shell = null;
      openShellOnDemand(session, connection, shellOptions(config));
    });
    if (startupCommand?.trim()) typeStartupCommand(startupCommand, session, connection, events);
  } else {
    openShellOnDemand(session, connection, shellOptions(config));
  }
  connection.onLost((loss) => {
    // A connection lost after its shell has exited counts as an ordinary end, not as a transport
    // error.
    if (shell?.hasExited()) session.end('remote-exit');
    else session.end('transport-error', loss);
  });
  connection.keepAlive((milliseconds) => {
    // Rounded before it is graded, so 149.6 ms becomes 150 and counts as 'warning'.
    const latencyMs = Math.round(milliseconds);
    events.emit('onLatency', { sessionId: session.id, level: levelOf(latencyMs), latencyMs });
  });
  return session;
}

const shellOptions = (config: SSHHostConnection): ShellOptions => ({
  cols: config.cols,
  rows: config.rows,
  backspaceMode: config.backspaceMode,
  isUTF8: config.encoding === 'utf-8' && !config.restrictedShell,
});

async function openFirstShell(
  config: SSHHostConnection,
  connection: Connection,
  attempt: Attempt,
): Promise<Shell> {
  // Starts after connecting, so the shell has the whole timeout to itself.
  const deadline = startDeadline(config, config.timeoutSec);
  const signal = AbortSignal.any([attempt.signal, deadline.signal]);
  try {
    return await unlessAborted(signal, openShell(connection, shellOptions(config)));
  } catch (error) {
    // No session owns the connection yet, so it has to be closed here.
    connection.close();
    // A timeout or an aborted attempt keeps its own error; only other failures become
    // 'no_terminal'.
    if (signal.aborted) throw error;
    const { message, details } = error as Failure;
    throw namedFailure('no_terminal', { theirWords: details?.message ?? message });
  } finally {
    deadline.stop();
  }
}

const endOf = (shell: Shell) => (shell.wasKilled() ? 'turned-away' : 'remote-exit');

function openShellOnDemand(session: Session, connection: Connection, options: ShellOptions): void {
  const { terminal } = session;
  let opening: Promise<void> | null = null;

  async function open() {
    // The terminal's present size replaces the configured one, since `resize` may have changed it
    // before the shell opens.
    const shell = await openShell(connection, { ...options, ...terminal.size() });
    terminal.connect(shell.line);
    shell.ended.then(() => {
      // A shell that ends by itself, as some servers for files have it, leaves the session as it was.
      if (terminal.isTypedInto()) session.end(endOf(shell));
      opening = null;
    });
  }
  const wake = () => {
    // Calls share one opening: three quick writes open one shell. The promise stays after success,
    // so later writes open no second one, and is cleared when the shell ends or fails to open, so
    // that the next call tries again.
    opening ??= open().catch((error) => {
      opening = null;
      throw error;
    });
    return opening;
  };

  // The text goes to the terminal before a shell is asked for. The returned promise rejects if
  // that shell cannot be opened.
  session.write = (text) => {
    terminal.write(text);
    return wake();
  };
  session.resize = (size) => {
    terminal.resize(size);
    // Only terminals have a size: it has become one.
    return wake();
  };
}

/**
 * The lower bound belongs to the worse level: 149 is good, 150 a warning, 400 poor.
 */
function levelOf(milliseconds: number): SessionLatency['level'] {
  if (milliseconds < 150) return 'good';
  return milliseconds < 400 ? 'warning' : 'poor';
}

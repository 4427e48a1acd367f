import { ToolFailure } from '#modules/velmora-ssh/agent/tools/tool.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { unlessAborted } from '#modules/velmora-ssh/connection/deadline.ts';
import type { Session } from '#modules/velmora-ssh/session.ts';
import { createServerFiles, type ServerFiles } from '#modules/velmora-ssh/sftp/server-files.ts';
import { type AgentHost, type AgentHosts, cutOff, type HostAccess } from './agent-host.ts';

/** How long a step that has not begun waits for a lost connection to come back. */
const patienceMs = 600_000;

interface TerminalHosts extends AgentHosts {
  /** Of the terminal's newest connection. */
  sessionId(): string;
}

interface TerminalHostOptions {
  hostId: string;
  /** The user's variables, as they are now. */
  findEnvironment(): Promise<Record<string, string>>;
  /** The terminal has its next connection. */
  onMoved(): void;
  /** The user has closed it. */
  onClosed(): void;
}

/**
 * The one host of a chat beside a terminal. Its work runs on the session's own connection, never in its shell, and goes
 * on with the terminal's next one.
 */
export function createTerminalHosts(
  first: Session,
  { hostId, findEnvironment, onMoved, onClosed }: TerminalHostOptions,
): TerminalHosts {
  const knownIds = new Set<string>();
  let isClosed = false;
  let line = take(first);

  function take(session: Session): Line {
    knownIds.add(session.id);
    session.next.then((next) => {
      if (isClosed) return;
      if (!next) return onClosed();
      line = take(next);
      onMoved();
    });
    return openLine(session);
  }

  async function livingLine(signal: AbortSignal): Promise<Line> {
    if (line.lost.aborted) {
      const until = AbortSignal.any([signal, AbortSignal.timeout(patienceMs)]);
      const next = await unlessAborted(until, line.session.next).catch(() => null);
      signal.throwIfAborted();
      if (!next) throw new ToolFailure('There is no connection to the server.');
    }
    return line;
  }

  const host: AgentHost = {
    id: hostId,
    name: first.connection?.label ?? hostId,
    machine: hostId,
    isRestricted: first.connection?.isRestricted ?? false,
    policy: null,
    async use(signal, work) {
      signal.throwIfAborted();
      const { access, lost } = await livingLine(signal);
      if (!access) throw new ToolFailure('This terminal speaks Telnet. There are no tools for its host.');
      const either = AbortSignal.any([signal, lost]);
      const environment = await findEnvironment();
      return unlessAborted(either, work({ ...access, environment }, either));
    },
  };
  return {
    sessionId: () => line.session.id,
    find({ sessionId }) {
      if (sessionId && !knownIds.has(sessionId))
        throw new ToolFailure('This chat works on its own terminal only.');
      return host;
    },
    isWanted: () => true,
    close() {
      isClosed = true;
      line.forget();
    },
  };
}

interface Line {
  session: Session;
  access: Omit<HostAccess, 'environment'> | null;
  lost: AbortSignal;
  forget: () => void;
}

/** All chats beside a terminal share a channel: servers allow a few, and one stays open until the session ends. */
const sharedFiles = new WeakMap<Session, ServerFiles>();

function filesOf(session: Session, connection: Connection): ServerFiles {
  const files = sharedFiles.get(session) ?? createServerFiles(connection, session.encoding);
  sharedFiles.set(session, files);
  return files;
}

function openLine(session: Session): Line {
  const { connection, encoding } = session;
  const lost = new AbortController();
  return {
    session,
    access: connection && {
      connection,
      files: filesOf(session, connection),
      encoding,
      backspaceMode: 'default',
    },
    lost: lost.signal,
    forget: session.onEnd(() => lost.abort(new ToolFailure(cutOff('The connection was lost.')))),
  };
}

import { failureWords } from '#contract/failure.ts';
import { ToolFailure } from '#modules/velmora-ssh/agent/tools/tool.ts';
import { unlessAborted } from '#modules/velmora-ssh/connection/deadline.ts';
import type { Session } from '#modules/velmora-ssh/session.ts';
import { createServerFiles } from '#modules/velmora-ssh/sftp/server-files.ts';
import type { AgentHost, AgentHosts, HostAccess } from './agent-host.ts';

/** The one host of a chat beside a terminal. Its work runs on the session's own connection, never in its shell. */
export function createTerminalHosts(session: Session, hostId: string): AgentHosts {
  const { connection } = session;
  const lost = new AbortController();
  const forget = session.onEnd(() => lost.abort(new ToolFailure(failureWords.connectionClosed)));
  const access: HostAccess | null = connection && {
    connection,
    files: createServerFiles(connection, session.encoding, new Map()),
    encoding: session.encoding,
    backspaceMode: 'default',
  };
  const host: AgentHost = {
    id: hostId,
    name: connection?.label ?? hostId,
    isRestricted: connection?.isRestricted ?? false,
    environment: {},
    policy: null,
    place: null,
    async use(signal, work) {
      if (!access) throw new ToolFailure('This terminal speaks Telnet. There are no tools for its host.');
      const either = AbortSignal.any([signal, lost.signal]);
      either.throwIfAborted();
      return unlessAborted(either, work(access, either));
    },
  };
  return {
    find({ sessionId }) {
      if (sessionId && sessionId !== session.id)
        throw new ToolFailure('This chat works on its own terminal only.');
      return host;
    },
    close: forget,
  };
}

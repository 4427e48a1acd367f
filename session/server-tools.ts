import type { DockerCalls } from '#contract/ssh/docker.ts';
import type { ProcessCalls } from '#contract/ssh/processes.ts';
import type { SessionCalls } from '#contract/ssh/session.ts';
import type { SFTPCalls } from '#contract/ssh/sftp.ts';
import type { SystemdCalls } from '#contract/ssh/systemd.ts';
import { order } from '#platform/order.ts';
import { getVelmoraNativeModule } from './engine-client/engine.ts';
import { logged } from './engine-client/ssh-log.ts';
import type { SessionStore } from './session-store.ts';

type FileCalls = Omit<
  SFTPCalls,
  'downloadSFTPFileWithProgress' | 'uploadSFTPFileWithProgress' | 'cancelSFTPTransfer'
>;

type ServerTools = ProcessCalls & DockerCalls & SystemdCalls & FileCalls & Pick<SessionCalls, 'typeAtPrompt'>;

interface Tool {
  /** "orders" change something on the server, and lapse when the host can't be reached within seconds: see `order`. */
  kind: 'look' | 'order' | 'save';
  /** Name of its failure in the diagnostics log. Without it, only the screen tells it. */
  failure?: string;
}

/** All of them. */
const tools: Record<keyof ServerTools, Tool> = {
  getProcessOverview: { kind: 'look', failure: 'processes:overview:failed' },
  getProcessDetail: { kind: 'look', failure: 'processes:detail:failed' },
  signalProcess: { kind: 'order', failure: 'processes:signal:failed' },

  typeAtPrompt: { kind: 'order' },

  getDockerOverview: { kind: 'look' },
  dockerContainerAction: { kind: 'order' },
  dockerComposeAction: { kind: 'order' },
  dockerRemoveResource: { kind: 'order' },
  dockerInspectResource: { kind: 'look' },
  dockerPruneImages: { kind: 'order' },

  getSystemdOverview: { kind: 'look' },
  getSystemdServiceDetail: { kind: 'look' },
  getSystemdServiceLogs: { kind: 'look' },
  systemdServiceAction: { kind: 'order' },
  getSystemdFollowLogsCommand: { kind: 'look' },

  listSFTPDirectory: { kind: 'look', failure: 'sftp:list:failed' },
  updateSFTPPermissions: { kind: 'order' },
  createSFTPDirectory: { kind: 'order' },
  renameSFTPPath: { kind: 'order' },
  removeSFTPPath: { kind: 'order' },
  readSFTPFile: { kind: 'look' },
  resolveSFTPPath: { kind: 'look' },
  writeSFTPFile: { kind: 'save' },
};

/** What the tools and the file browser ask of a session's server: the engine's own calls, by the app's session id. */
export function createServerTools(sessions: SessionStore): ServerTools {
  const toolOf =
    (name: string, { kind, failure }: Tool) =>
    async (sessionId: string, ...args: unknown[]) => {
      const connection = sessions.requireConnectedSSHSession(sessionId);
      const calls = getVelmoraNativeModule() as unknown as Record<string, (...args: unknown[]) => unknown>;
      const call = calls[name];
      const ask = async () => (call && kind === 'order' ? order(call) : call)?.(connection, ...args);
      return failure ? logged(failure, ask) : ask();
    };
  return Object.fromEntries(
    Object.entries(tools).map(([name, tool]) => [name, toolOf(name, tool)]),
  ) as unknown as ServerTools;
}

import type { DockerCalls } from '#contract/ssh/docker.ts';
import type { ProcessCalls } from '#contract/ssh/processes.ts';
import type { SessionCalls } from '#contract/ssh/session.ts';
import type { SFTPCalls } from '#contract/ssh/sftp.ts';
import type { SystemdCalls } from '#contract/ssh/systemd.ts';
import { getVelmoraNativeModule } from './engine-client/engine.ts';
import { logged } from './engine-client/ssh-log.ts';
import type { SessionStore } from './session-store.ts';

type FileCalls = Omit<
  SFTPCalls,
  'downloadSFTPFileWithProgress' | 'uploadSFTPFileWithProgress' | 'cancelSFTPTransfer'
>;

type ServerTools = ProcessCalls & DockerCalls & SystemdCalls & FileCalls & Pick<SessionCalls, 'typeAtPrompt'>;

/** All of them, each with the name of its failure in the diagnostics log. Null: only the screen tells it. */
const tools: Record<keyof ServerTools, string | null> = {
  getProcessOverview: 'processes:overview:failed',
  getProcessDetail: 'processes:detail:failed',
  signalProcess: 'processes:signal:failed',

  typeAtPrompt: null,

  getDockerOverview: null,
  dockerContainerAction: null,
  dockerComposeAction: null,
  dockerRemoveResource: null,
  dockerInspectResource: null,
  dockerPruneImages: null,

  getSystemdOverview: null,
  getSystemdServiceDetail: null,
  getSystemdServiceLogs: null,
  systemdServiceAction: null,
  getSystemdFollowLogsCommand: null,

  listSFTPDirectory: 'sftp:list:failed',
  updateSFTPPermissions: null,
  createSFTPDirectory: null,
  renameSFTPPath: null,
  removeSFTPPath: null,
  readSFTPFile: null,
  resolveSFTPPath: null,
  writeSFTPFile: null,
};

/** What the tools and the file browser ask of a session's server: the engine's own calls, by the app's session id. */
export function createServerTools(sessions: SessionStore): ServerTools {
  const toolOf =
    (name: string, failure: string | null) =>
    async (sessionId: string, ...args: unknown[]) => {
      const connection = sessions.requireConnectedSSHSession(sessionId);
      const calls = getVelmoraNativeModule() as unknown as Record<string, (...args: unknown[]) => unknown>;
      const ask = async () => calls[name]?.(connection, ...args);
      return failure ? logged(failure, ask) : ask();
    };
  return Object.fromEntries(
    Object.entries(tools).map(([name, failure]) => [name, toolOf(name, failure)]),
  ) as unknown as ServerTools;
}

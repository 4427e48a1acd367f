import { sshTools } from './native-client/ssh-tools.ts';
import type { SessionStore } from './session-store.ts';

/** What the tools and the file browser ask of a session's server. The arguments are the module's own. */
export function createServerTools(sessions: SessionStore) {
  /** The same operation by the app's session id. */
  const over =
    <Args extends unknown[], Answer>(operation: (nativeId: string, ...args: Args) => Promise<Answer>) =>
    async (sessionId: string, ...args: Args): Promise<Answer> =>
      operation(sessions.requireConnectedSSHSession(sessionId), ...args);

  return {
    getProcessOverview: over(sshTools.getProcessOverview),
    getProcessDetail: over(sshTools.getProcessDetail),
    signalProcess: over(sshTools.signalProcess),

    getDockerOverview: over(sshTools.getDockerOverview),
    dockerContainerAction: over(sshTools.dockerContainerAction),
    dockerComposeAction: over(sshTools.dockerComposeAction),
    dockerRemoveResource: over(sshTools.dockerRemoveResource),
    dockerInspectResource: over(sshTools.dockerInspectResource),
    dockerPruneImages: over(sshTools.dockerPruneImages),

    getSystemdOverview: over(sshTools.getSystemdOverview),
    getSystemdServiceDetail: over(sshTools.getSystemdServiceDetail),
    getSystemdServiceLogs: over(sshTools.getSystemdServiceLogs),
    systemdServiceAction: over(sshTools.systemdServiceAction),
    getSystemdFollowLogsCommand: over(sshTools.getSystemdFollowLogsCommand),

    listSFTPDirectory: over(sshTools.listSFTPDirectory),
    updateSFTPPermissions: over(sshTools.updateSFTPPermissions),
    createSFTPDirectory: over(sshTools.createSFTPDirectory),
    renameSFTPPath: over(sshTools.renameSFTPPath),
    removeSFTPPath: over(sshTools.removeSFTPPath),
    readSFTPFile: over(sshTools.readSFTPFile),
    writeSFTPFile: over(sshTools.writeSFTPFile),
  };
}

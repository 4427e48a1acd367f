import { failureWords } from '#contract/failure.ts';
import type { LiveAgentSession } from '#contract/ssh/agent.ts';
import type { VelmoraSSHEvents, VelmoraSSHModule } from '#contract/velmora-ssh.ts';
import { type AgentFamily, createAgentCalls } from './agent/agent-calls.ts';
import type { FindWishes } from './agent/agent-session.ts';
import type { FindLogin } from './agent/hosts/connect-host.ts';
import type { Network } from './agent/web/fetch-page.ts';
import { createBastionCalls } from './bastion/bastion-calls.ts';
import { createDiagnosticsLog } from './diagnostics/diagnostics-log.ts';
import { createStartupReport } from './diagnostics/startup-report.ts';
import { createDockerCalls } from './docker/docker-calls.ts';
import { createEventChannels } from './event-channels.ts';
import { createFontCalls } from './fonts/font-calls.ts';
import { createKeyCalls } from './keys/key-calls.ts';
import { createPortForwardCalls } from './port-forwards/port-forward-calls.ts';
import { createProcessCalls } from './processes/process-calls.ts';
import { createScreens } from './screens/screen-calls.ts';
import { createSessions } from './session.ts';
import { createSessionCalls } from './session-calls.ts';
import { createSFTPCalls } from './sftp/sftp-calls.ts';
import { createSyncCalls } from './sync/sync-calls.ts';
import { createSystemdCalls } from './systemd/systemd-calls.ts';
import { createTmuxCalls } from './tmux/tmux-calls.ts';

/** The engine with the host's own grip on it. */
export interface VelmoraSSHEngine extends VelmoraSSHModule, Omit<AgentFamily, 'endAgents'> {
  /** The page is gone: what it has opened goes on unseen, until a page takes it over. */
  leaveSessions(): void;
  /** With everything that runs over them. */
  endSessions(): Promise<void>;
  close(): Promise<void>;
}

export interface VelmoraSSHOptions {
  /** The engine's own place for what it keeps. */
  folder: string;
  /** Path of a local file that the app may read and write; refuses any other. Without it all are refused. */
  locate?(uri: string): Promise<string>;
  /** Into a host of the library, for the assistant. Without it there are none. */
  findLogin?: FindLogin;
  /** What the user wants now, whatever he wanted when he sent his question. */
  findWishes?: FindWishes;
  /** For tests, in place of the internet that the assistant reads pages from. */
  network?: Network;
  /** The assistants that wait for the user, at each change. */
  tellAsking?(agents: LiveAgentSession[]): void;
  /** Without it no start is reported. */
  telemetryUrl?: string;
}

export function createVelmoraSSH({
  folder,
  locate = refuse,
  findLogin = refuse,
  findWishes,
  network,
  tellAsking,
  telemetryUrl,
}: VelmoraSSHOptions): VelmoraSSHEngine {
  const events = createEventChannels<VelmoraSSHEvents>();
  const screens = createScreens(events);
  const sessions = createSessions(events, screens);
  const sessionCalls = createSessionCalls(sessions, events);
  const { endAgents, ...agentCalls } = createAgentCalls(
    sessions,
    events,
    findLogin,
    network,
    tellAsking,
    findWishes,
  );
  const { closePlaces, ...syncCalls } = createSyncCalls(locate);
  return {
    ...sessionCalls,
    ...screens.calls,
    ...agentCalls,
    ...createKeyCalls(),
    ...createBastionCalls(),
    ...createTmuxCalls(sessions, events),
    ...createProcessCalls(sessions),
    ...createSystemdCalls(sessions),
    ...createDockerCalls(sessions),
    ...createDiagnosticsLog(folder),
    ...createStartupReport(telemetryUrl),
    ...createFontCalls(locate),
    ...syncCalls,
    ...createSFTPCalls(sessions, events, locate, folder),
    ...createPortForwardCalls(sessions, events),
    listen: events.listen,
    async endSessions() {
      endAgents();
      await sessionCalls.endSessions();
    },
    async close() {
      endAgents();
      closePlaces();
      await sessionCalls.endSessions();
    },
  };
}

async function refuse(): Promise<never> {
  throw new Error(failureWords.permissionDenied);
}

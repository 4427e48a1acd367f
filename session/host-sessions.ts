import { NativeSSHClient } from './engine-client/ssh-client.ts';
import type { ManagedSSHSession } from './managed-session.ts';
import { createRuleStarts } from './rule-starts.ts';
import { createSessionManager } from './session-manager.ts';
import { portForwardsState, ruleStartsState, sessionsState, transfersState } from './session-states.ts';

/** Every session of the app, and all that runs over them. It lives in the host; pages use `sshSessionManager`. */
export const hostSessions = createSessionManager(new NativeSSHClient());

export const ruleStarts = createRuleStarts(hostSessions);

hostSessions.subscribeStore((sessions) => sessionsState.set(sessions.map(withoutSecrets)));
hostSessions.subscribeTransferStore(transfersState.set);
hostSessions.subscribePortForwardStore(portForwardsState.set);
ruleStarts.listen(ruleStartsState.set);

/** With what the user has typed for them. */
export async function endAllSessions(): Promise<void> {
  await Promise.all(hostSessions.getSessionsSnapshot().map(({ id }) => hostSessions.destroy(id)));
}

/** Startup command and environment may hold the user's tokens. */
function withoutSecrets(session: ManagedSSHSession): ManagedSSHSession {
  if (!session.host) return session;
  const { environment, startupCommand, ...host } = session.host;
  return { ...session, host };
}

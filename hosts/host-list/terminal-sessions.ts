import { leadsToHost } from '#session/leads-to-host.ts';
import type { ManagedSSHSession } from '#session/managed-session.ts';
import type { HostTarget } from './host-target.ts';

/** Its terminals in any status, newest first. */
export function terminalSessionsOf(
  target: HostTarget,
  sessions: readonly ManagedSSHSession[],
): ManagedSSHSession[] {
  return sessions.filter((each) => each.purpose === 'terminal' && leadsToHost(each, target.host));
}

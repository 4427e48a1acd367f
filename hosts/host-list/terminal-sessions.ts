import type { HostSummary } from '#core/hosts/host-summaries.host.ts';
import type { ManagedSSHSession } from '#session/managed-session.ts';
import { type HostTarget, targetTerminalProtocol } from './host-target.ts';

/** Its terminals in any status, newest first. */
export function terminalSessionsOf(
  target: HostTarget,
  sessions: readonly ManagedSSHSession[],
): ManagedSSHSession[] {
  const protocol = targetTerminalProtocol(target);
  return sessions.filter(
    (each) => each.purpose === 'terminal' && each.hostId === target.host.id && each.protocol === protocol,
  );
}

/** Connected, on the way there, or failed: the user still has something to do with it. */
export const isActive = ({ status }: ManagedSSHSession): boolean => status !== 'disconnected';

/** How many active terminals each host has, by `terminalKey`. */
export function countActiveTerminals(sessions: readonly ManagedSSHSession[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const session of sessions) {
    if (session.purpose !== 'terminal' || !isActive(session)) continue;
    const key = terminalKey({ id: session.hostId, protocol: session.protocol });
    counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  return counts;
}

/** A host's sessions of an earlier protocol don't count as its own. */
export const terminalKey = ({ id, protocol }: Pick<HostSummary, 'id' | 'protocol'>): string =>
  `${protocol}:${id}`;

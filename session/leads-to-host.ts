import type { SSHConnectionConfig } from '#contract/ssh/connection.ts';
import type { Host } from '#core/hosts/host.ts';
import { type ReachedHost, wayTo } from '#core/hosts/way-to-host.ts';
import { isDown, type ManagedSSHSession } from './managed-session.ts';

/** What a list knows of a host. */
export type ListedHost = ReachedHost & Pick<Host, 'id' | 'protocol' | 'username' | 'credentialId'>;

/**
 * Whether the session is at this host as it is saved now. A live one stays where it was opened, whatever the user has
 * changed since; any other connects to where the host is by then, once its user wants it.
 */
export const leadsToHost = (session: ManagedSSHSession, host: ListedHost): boolean =>
  isOfHost(session, host) && (isDown(session) || wasOpenedFor(session, host));

/** For what must not take a lost session along to another server. */
export function wasOpenedFor(session: ManagedSSHSession, host: ListedHost): boolean {
  const { host: opened, zorvaneTarget } = session;
  if (!isOfHost(session, host)) return false;
  if (!opened || zorvaneTarget) return true;
  return wayTo(opened) === wayTo(host) && loginOf(opened) === loginOf(host);
}

const isOfHost = ({ hostId, protocol }: ManagedSSHSession, { id, protocol: wanted }: ListedHost) =>
  hostId === id && protocol === wanted;

const loginOf = ({ username, credentialId }: ListedHost) => username || credentialId;

/** With the ways to its jump hosts: where one of these has moved, the same address may be another server's. */
export function wholeWay(config: SSHConnectionConfig): string {
  const jumpHosts = ('jumpHosts' in config && config.jumpHosts) || [];
  return [...jumpHosts, config].map(({ way }) => way).join('\n');
}

import type { Host } from '#core/hosts/host.ts';
import { isDown, type ManagedSSHSession } from './managed-session.ts';

/** What a list knows of a host. */
export type ReachedHost = Pick<
  Host,
  | 'id'
  | 'protocol'
  | 'address'
  | 'port'
  | 'username'
  | 'credentialId'
  | 'connectMode'
  | 'proxyId'
  | 'jumpHostIds'
>;

/**
 * Whether the session is at this host as it is saved now. A live one stays where it was opened, whatever the user has
 * changed since; any other connects to where the host is by then.
 */
export function leadsToHost(session: ManagedSSHSession, host: ReachedHost): boolean {
  const { hostId, protocol, host: opened, zorvaneTarget } = session;
  if (hostId !== host.id || protocol !== host.protocol) return false;
  return !opened || Boolean(zorvaneTarget) || isDown(session) || wayTo(opened) === wayTo(host);
}

const wayTo = ({ address, port, username, credentialId, connectMode, proxyId, jumpHostIds }: ReachedHost) =>
  JSON.stringify([
    address,
    port,
    username || credentialId,
    connectMode === 'proxy' && proxyId,
    connectMode === 'jump' && jumpHostIds,
  ]);

import type { SSHConnectionConfig } from '#contract/ssh/connection.ts';
import { AppError } from '#core/errors/app-error.ts';
import type { Host } from '#core/hosts/host.ts';
import { getHost } from '#core/hosts/host-store.host.ts';
import { readUnchanged } from '#core/local-data/local-data-queue.ts';
import { zorvaneAssetHost } from './bastion/zorvane-asset-host.ts';
import { buildZorvaneSSHConnection } from './bastion/zorvane-connections.ts';
import { buildHostTerminalConnectionConfig, restrictedShellAllowsConnection } from './connection-config.ts';
import type { ManagedSSHSession } from './managed-session.ts';

/**
 * The session's host as it is saved now, and the way there. The signal ends an approval that the user is asked for, and
 * `onAsked` tells that he is.
 */
export async function findSessionServer(
  session: ManagedSSHSession,
  asking: { signal?: AbortSignal; onAsked?: () => void } = {},
): Promise<{ host: Host; config: SSHConnectionConfig }> {
  const { zorvaneTarget } = session;
  if (zorvaneTarget) {
    const { profileId, asset } = zorvaneTarget;
    requireAllowed(zorvaneAssetHost(profileId, asset), session);
    return buildZorvaneSSHConnection(profileId, asset, session, {
      allowInteractiveAuthorization: true,
      ...asking,
    });
  }
  // No save comes between: the password of a host's new address would go to the former one.
  return readUnchanged(async () => {
    const host = await getHost(session.hostId);
    if (!host) throw new AppError('errors:ssh.hostMissing');
    requireAllowed(host, session);
    return { host, config: await buildHostTerminalConnectionConfig(host) };
  });
}

function requireAllowed({ restrictedShell }: Host, { purpose, target }: ManagedSSHSession): void {
  if (!restrictedShellAllowsConnection(restrictedShell, purpose, target.kind)) {
    throw new AppError('errors:ssh.restrictedShell');
  }
}

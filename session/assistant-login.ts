import type { AIGlobalHost, HostLogin } from '#contract/ssh/agent.ts';
import { AppError } from '#core/errors/app-error.ts';
import { getHost } from '#core/hosts/host-store.host.ts';
import { askForHostKey } from './ask-for-host-key.ts';
import { zorvaneAssetHostId } from './bastion/zorvane-asset-host.ts';
import { resolveZorvaneSSHAsset } from './bastion/zorvane-assets.host.ts';
import { buildZorvaneSSHConnection } from './bastion/zorvane-connections.ts';
import { buildHostSSHConnectionConfig } from './connection-config.ts';

/** How the assistant gets into a host now. Nobody is asked to approve an access. `ask`: about the key of its server. */
export async function findAssistantLogin(
  { id, ...place }: AIGlobalHost,
  ask?: AbortSignal,
): Promise<HostLogin> {
  if (place.source === 'zorvane') {
    const { profileId } = place;
    const assetId = id.slice(zorvaneAssetHostId(profileId, '').length);
    const { asset } = await resolveZorvaneSSHAsset({ profileId, assetId });
    const { config } = await buildZorvaneSSHConnection(profileId, asset);
    return { connection: config, environment: {} };
  }
  const host = await getHost(id);
  if (!host) throw new AppError('errors:ssh.hostMissing');
  if (ask) await askForHostKey(id, ask);
  return { connection: await buildHostSSHConnectionConfig(host), environment: host.environment ?? {} };
}

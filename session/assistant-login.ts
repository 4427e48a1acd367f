import type { AIGlobalHost, HostLogin } from '#contract/ssh/agent.ts';
import { AppError } from '#core/errors/app-error.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { getHost } from '#core/hosts/host-store.host.ts';
import { wayTo } from '#core/hosts/way-to-host.ts';
import { askForHostKey } from './ask-for-host-key.ts';
import { zorvaneAssetHostId } from './bastion/zorvane-asset-host.ts';
import { resolveZorvaneSSHAsset } from './bastion/zorvane-assets.host.ts';
import { buildZorvaneSSHConnection } from './bastion/zorvane-connections.ts';
import { buildHostSSHConnectionConfig } from './connection-config.ts';

/**
 * How the assistant gets into a host that it was told of. Nobody is asked to approve an access. `ask`: about the key of its
 * server. Rejects with a text for the user.
 */
export async function findAssistantLogin(host: AIGlobalHost, ask?: AbortSignal): Promise<HostLogin> {
  try {
    return await (host.source === 'local' ? findSavedLogin(host, ask) : findAssetLogin(host));
  } catch (error) {
    throw new Error(translateError(error), { cause: error });
  }
}

async function findSavedLogin({ id, way }: AIGlobalHost, ask?: AbortSignal): Promise<HostLogin> {
  const host = await getHost(id);
  if (!host) throw new AppError('errors:ssh.hostMissing');
  // What the user has allowed was meant for the server of that time.
  if (way !== undefined && way !== wayTo(host)) throw new AppError('errors:ssh.hostMoved');
  if (ask) await askForHostKey(id, ask);
  return { connection: await buildHostSSHConnectionConfig(host), environment: host.environment ?? {} };
}

async function findAssetLogin({
  id,
  profileId,
}: Extract<AIGlobalHost, { source: 'zorvane' }>): Promise<HostLogin> {
  const assetId = id.slice(zorvaneAssetHostId(profileId, '').length);
  const { asset } = await resolveZorvaneSSHAsset({ profileId, assetId });
  const { config } = await buildZorvaneSSHConnection(profileId, asset);
  return { connection: config, environment: {} };
}

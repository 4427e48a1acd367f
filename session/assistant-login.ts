import type { AIGlobalHost, HostLogin } from '#contract/ssh/agent.ts';
import { AppError } from '#core/errors/app-error.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { getHost } from '#core/hosts/host-store.host.ts';
import { wayTo } from '#core/hosts/way-to-host.ts';
import { readUnchanged } from '#core/local-data/local-data-queue.ts';
import { askForHostKey } from './ask-for-assistants-host-key.ts';
import { zorvaneAssetHost, zorvaneAssetHostId } from './bastion/zorvane-asset-host.ts';
import { resolveZorvaneSSHAsset } from './bastion/zorvane-assets.host.ts';
import { buildZorvaneSSHConnection } from './bastion/zorvane-connections.ts';
import { buildHostSSHConnectionConfig } from './connection-config.ts';
import type { WantedSession } from './managed-session.ts';

/**
 * How the assistant gets into a host that it was told of. Its user is asked what a terminal would ask: to approve the access
 * to an asset, and whether he trusts a key that is unknown. Rejects with a text for the user.
 */
export async function findAssistantLogin(
  host: AIGlobalHost,
  signal: AbortSignal,
  isKeyUnknown = false,
): Promise<HostLogin> {
  try {
    const find = host.source === 'local' ? findSavedLogin(host) : findAssetLogin(host, signal);
    const { wanted, build } = await find;
    if (isKeyUnknown) await askForHostKey(wanted, signal);
    return await build();
  } catch (error) {
    throw new Error(translateError(error), { cause: error });
  }
}

interface Way {
  /** A session that would lead there, too. */
  wanted: Omit<WantedSession, 'purpose'>;
  build(): Promise<HostLogin>;
}

async function findSavedLogin({ id, way }: AIGlobalHost): Promise<Way> {
  const find = async () => {
    const host = await getHost(id);
    if (!host) throw new AppError('errors:ssh.hostMissing');
    // What the user has allowed was meant for the server of that time.
    if (way !== undefined && way !== wayTo(host)) throw new AppError('errors:ssh.hostMoved');
    return host;
  };
  await find();
  return {
    wanted: { protocol: 'ssh', hostId: id },
    // Anew, as the question about its key may have been open for long, and with no save between host and password.
    build: () =>
      readUnchanged(async () => {
        const host = await find();
        const { environment = {} } = host;
        return { connection: await buildHostSSHConnectionConfig(host), environment };
      }),
  };
}

async function findAssetLogin(
  { id, profileId }: Extract<AIGlobalHost, { source: 'zorvane' }>,
  signal: AbortSignal,
): Promise<Way> {
  const assetId = id.slice(zorvaneAssetHostId(profileId, '').length);
  const { asset } = await resolveZorvaneSSHAsset({ profileId, assetId });
  const asking = { allowInteractiveAuthorization: true, signal };
  return {
    wanted: {
      protocol: 'ssh',
      hostId: id,
      host: zorvaneAssetHost(profileId, asset),
      zorvaneTarget: { profileId, asset },
    },
    async build() {
      const { config } = await buildZorvaneSSHConnection(profileId, asset, undefined, asking);
      return { connection: config, environment: {} };
    },
  };
}

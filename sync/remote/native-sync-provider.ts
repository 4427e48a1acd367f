import { failureWords } from '#contract/failure.ts';
import type { JSONText } from '#contract/json-text.ts';
import type { SyncRemoteSnapshot as ReadRemote, SyncObject, SyncRemoteMark } from '#contract/ssh/sync.ts';
import type { CloudSyncConfig, NativeSyncConfig } from '#contract/ssh/sync-config.ts';
import type { VelmoraSSHModule } from '#contract/velmora-ssh.ts';
import { AppError } from '#core/errors/app-error.ts';
import { rawErrorMessage } from '#core/errors/error-fields.ts';
import { platform } from '#platform/platform.ts';
import { fetchOfficialSyncSession, requiresRegionConfirmation } from '#sync/access/official-sync-route.ts';
import { requireOwner } from '#sync/access/sync-access.ts';
import { checkEnvelope, combineEnvelope } from './sync-envelope-format.ts';
import { ProviderVersionConflictError, type SyncProvider, type SyncRemoteSnapshot } from './sync-provider.ts';

/** All that the engine reaches: storage services, servers and Velmora's own service. */
export const nativeSyncProvider: SyncProvider = {
  async test(config) {
    const engine = requireEngine();
    await engine.testSyncProvider(await nativeConfig(config));
  },

  async download(config) {
    const engine = requireEngine();
    const text = await engine.downloadSyncProviderEnvelope(await nativeConfig(config));
    return text === 'null' ? null : combineEnvelope(text);
  },

  async readRemote(config, previous) {
    const engine = requireEngine();
    const answer: ReadRemote | 'unchanged' = JSON.parse(
      await engine.readSyncRemote(await nativeConfig(config), markOf(previous)),
    );
    if (answer === 'unchanged') {
      if (!previous) throw new AppError('errors:sync.invalidEnvelope');
      return previous;
    }
    const { envelope } = answer;
    return { ...answer, envelope: envelope && (await checkEnvelope(envelope)) };
  },

  async upload(config, envelope, baseline) {
    const engine = requireEngine();
    const text = JSON.stringify(envelope);
    try {
      const answer = await engine.uploadSyncRemote(await nativeConfig(config), text, markOf(baseline));
      const mark: SyncRemoteMark | null = JSON.parse(answer);
      return mark && { ...mark, envelope };
    } catch (error) {
      if (rawErrorMessage(error).includes(failureWords.syncConflict))
        throw new ProviderVersionConflictError();
      throw error;
    }
  },

  async readObject(config, key) {
    const engine = requireEngine();
    const object: SyncObject = JSON.parse(
      await engine.readSyncProviderObject(await nativeConfig(config), key),
    );
    return object.exists ? object.contentBase64 || null : null;
  },

  async writeObject(config, key, contentBase64) {
    const engine = requireEngine();
    await engine.writeSyncProviderObject(await nativeConfig(config), key, contentBase64);
  },
};

function requireEngine(): VelmoraSSHModule {
  const engine: Partial<VelmoraSSHModule> | null = platform().modules.find('VelmoraSSH');
  if (engine?.downloadSyncProviderEnvelope && engine.uploadSyncProviderEnvelope) {
    return engine as VelmoraSSHModule;
  }
  throw new AppError('errors:sync.publicSdkRequired');
}

/** What the engine knows the cloud again by. The snapshot itself stays here. */
const markOf = (snapshot: SyncRemoteSnapshot | null): JSONText<SyncRemoteMark | null> =>
  JSON.stringify(
    snapshot?.mark === undefined ? null : { mark: snapshot.mark, fullCheckedAt: snapshot.fullCheckedAt },
  );

async function nativeConfig(config: CloudSyncConfig): Promise<JSONText<NativeSyncConfig>> {
  // The engine has no use for the last synced data, which can have megabytes.
  const { lastSyncData, ...settings } = config;
  if (config.provider !== 'official') return JSON.stringify(settings);
  await requireOwner(config);
  const session = await fetchOfficialSyncSession(config.ownerAccountId);
  if (requiresRegionConfirmation(config, session)) throw new AppError('sync:region.confirmRequired');
  const { baseUrl: baseURL, accessToken, expiresAt } = session;
  return JSON.stringify({ ...settings, official: { baseURL, accessToken, expiresAt } });
}

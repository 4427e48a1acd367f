import { normalizeAISettings } from '#ai/settings/ai-settings.ts';
import { keyName } from '#ai/settings/ai-settings-record.ts';
import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncData, SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { credentialSecrets, hostSecrets, secretName } from '#core/database/record-secrets.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { type SyncedHost, splitSyncedHost } from '#core/hosts/synced-hosts.ts';
import { notifyCloudSyncDataApplied } from '#core/local-data/local-change-events.ts';
import { withLocalDataAccess } from '#core/local-data/local-data-queue.ts';
import { passwordName } from '#core/network-proxies/network-proxy-records.ts';
import { normalizeZorvaneSettings } from '#session/bastion/zorvane-profile.ts';
import { storedSecretsOf } from '#session/bastion/zorvane-secrets.ts';
import { lastSynced, openRemote } from './open-snapshot.ts';

/**
 * What the user has given up here, the others still have. It becomes what it was at the last sync, before the library is
 * compared with the cloud: else it would look deleted.
 */
export async function bringBackSecrets(
  config: CloudSyncConfig,
  passphrase: string,
  remote: SyncEnvelope | null,
): Promise<void> {
  const database = await openVelmoraDatabase();
  if ((await database.secrets.listGivenUp()).length === 0) return;
  const [last] = await lastSynced(config, passphrase);
  const data = last ?? (remote && (await openRemote(config, remote, passphrase)).data);
  if (!data) return;
  const known = secretsIn(data);
  await withLocalDataAccess(() =>
    database.transaction(async ({ secrets }) => {
      for (const name of await secrets.listGivenUp()) {
        const secret = known.get(name);
        await (secret ? secrets.write(name, secret) : secrets.delete(name));
      }
    }),
  );
  notifyCloudSyncDataApplied();
}

/** All secrets of a library, by the names under which this device stores them. */
function secretsIn({ hosts, credentials, networkProxies = [], settings }: SyncData): Map<string, string> {
  const secrets = new Map<string, string>();
  const add = (name: string, secret: unknown) => secrets.set(name, String(secret ?? ''));
  for (const host of hosts) {
    const held = splitSyncedHost(host as unknown as SyncedHost).secrets;
    for (const field of hostSecrets.fields) add(secretName(hostSecrets, host.id, field), held[field]);
  }
  for (const credential of credentials)
    for (const field of credentialSecrets.fields)
      add(secretName(credentialSecrets, credential.id, field), credential[field]);
  for (const { id, password } of networkProxies) add(passwordName(id), password);
  for (const { id, apiKey } of normalizeAISettings(settings?.ai).builtin.profiles) add(keyName(id), apiKey);
  for (const profile of normalizeZorvaneSettings(settings?.zorvane).profiles)
    add(...storedSecretsOf(profile));
  return secrets;
}

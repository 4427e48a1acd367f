import { moveAIKeysOut } from '#ai/settings/ai-settings-record.ts';
import { isPlainRecord } from '#contract/plain-record.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { SyncData, SyncRecord } from '#contract/ssh/sync-data.ts';
import { replaceCredentials } from '#core/credentials/synced-credentials.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { migrateNetworkProxies } from '#core/database/migrations/network-proxy-migration.ts';
import { replaceRecords } from '#core/database/replace-records.ts';
import { writeRecord } from '#core/database/write-record.ts';
import { hostGroupsKey } from '#core/hosts/host-group-records.ts';
import { sftpFavoritePathsKey } from '#core/hosts/sftp-favorite-records.ts';
import { replaceHosts } from '#core/hosts/synced-hosts.ts';
import { sharedSettingsKey } from '#core/local-data/shared-settings.ts';
import { replaceNetworkProxies } from '#core/network-proxies/network-proxy-records.ts';
import { writePortForward } from '#core/port-forwards/port-forward-records.ts';
import { writeSnippet, writeSnippetGroup } from '#core/snippets/snippet-records.ts';
import { moveZorvaneSecretsOut } from '#session/bastion/zorvane-settings-record.ts';
import { assetLogosKey } from './export-sync-data.ts';
import { requireKnownVersion } from './sync-data-format.ts';
import { settingsForSyncImport } from './sync-settings-filter.ts';

/**
 * Makes the local library what the snapshot holds, in the transaction that records the sync. An older client leaves out
 * lists that it doesn't know: those stay as they are.
 */
export async function replaceSyncData(handle: DatabaseHandle, data: SyncData): Promise<void> {
  requireKnownVersion(data.version);
  const { networkProxies, terminalThemes, sftpFavoritePaths } = data;
  if (networkProxies) await replaceNetworkProxies(handle, networkProxies as never);
  await replaceSettings(handle, data.settings);
  await replaceCredentials(handle, data.credentials as never);
  await replaceHosts(handle, data.hosts.map((host) => withoutProxyCopy(host, data)) as never);
  await migrateNetworkProxies(handle);
  await replaceRecords(handle, 'snippets', data.snippets as never, writeSnippet);
  await replaceRecords(handle, 'snippet_groups', data.snippetGroups as never, writeSnippetGroup);
  await replaceRecords(handle, 'port_forwards', data.portForwards as never, writePortForward);
  if (terminalThemes) {
    await replaceRecords(handle, 'terminal_themes', terminalThemes as unknown as Theme[], (_, theme) =>
      writeRecord(handle, 'terminal_themes', theme, { updatedAt: theme.updatedAt }),
    );
  }
  await setJSONValue(handle, hostGroupsKey, data.hostGroups);
  if (data.assetLogos?.length || !isFromOlderClient(data)) {
    await setJSONValue(handle, assetLogosKey, data.assetLogos ?? []);
  }
  if (sftpFavoritePaths) await setJSONValue(handle, sftpFavoritePathsKey, sftpFavoritePaths);
}

/** Such a client knows nothing of what has come since, so that a missing list doesn't mean an empty one. */
const isFromOlderClient = ({ networkProxies, terminalThemes, sftpFavoritePaths }: SyncData): boolean =>
  !networkProxies || !terminalThemes || !sftpFavoritePaths;

async function replaceSettings(handle: DatabaseHandle, incoming: SyncData['settings']): Promise<void> {
  const stored = await getJSONValue<unknown>(handle, sharedSettingsKey, null);
  const settings = settingsForSyncImport(incoming, isPlainRecord(stored) ? stored : null);
  if (!settings) return;
  const sealed = await moveZorvaneSecretsOut(handle, await moveAIKeysOut(handle, settings));
  await setJSONValue(handle, sharedSettingsKey, sealed);
}

/** Of thousands of hosts only those are left to migrate whose copy an older client has changed. */
function withoutProxyCopy(host: SyncRecord, { networkProxies = [] }: SyncData): SyncRecord {
  const { proxyType, proxyAddress, proxyPort, proxyUsername, proxyPassword, ...rest } = host;
  if (!proxyAddress || !host.connectMode) return host;
  const proxy = networkProxies.find(({ id }) => id === host.proxyId);
  const isSame =
    proxy?.type === proxyType &&
    proxy?.address === proxyAddress &&
    proxy?.port === proxyPort &&
    (proxy?.username ?? '') === (proxyUsername ?? '') &&
    (proxy?.password ?? '') === (proxyPassword ?? '');
  return isSame ? (rest as SyncRecord) : host;
}

type Theme = SyncRecord & { updatedAt: number };

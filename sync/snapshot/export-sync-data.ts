import { hydrateAIInSettings } from '#ai/settings/ai-settings-record.ts';
import { asPlainRecord, isPlainRecord } from '#contract/plain-record.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { SyncAssetLogo, SyncData, SyncRecord } from '#contract/ssh/sync-data.ts';
import { getJSONValue } from '#core/database/json-values.ts';
import type { PayloadRow } from '#core/database/payload.ts';
import { credentialSecrets, hostSecrets, readAllSecrets } from '#core/database/record-secrets.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { hostGroupsKey } from '#core/hosts/host-group-records.ts';
import { withPrivateTexts } from '#core/hosts/private-settings.ts';
import { sftpFavoritePathsKey } from '#core/hosts/sftp-favorite-records.ts';
import { sharedSettingsKey } from '#core/local-data/shared-settings.ts';
import { type StoredProxy, withProxyPassword } from '#core/network-proxies/network-proxy-records.ts';
import { hydrateZorvaneInSettings } from '#session/bastion/zorvane-settings-record.ts';

import { settingsForSyncExport } from './sync-settings-filter.ts';

export const assetLogosKey = 'asset_logos';

/** The whole synced library, with all secrets in clear. Rejects rather than leave out what can't be read. */
export async function exportSyncData(): Promise<SyncData> {
  return (await openVelmoraDatabase()).transaction(readSyncData);
}

export interface StoredRow extends PayloadRow {
  id: string;
  /** Not all tables have a column for it. */
  name?: string;
}

/** Damaged records, if these are wanted, are left out and added there. */
export async function readSyncData(handle: DatabaseHandle, damaged?: StoredRow[]): Promise<SyncData> {
  const list = async (sql: string) => parseAll(await handle.all<StoredRow>(sql), damaged);
  const [hosts, secretsOfHosts, credentials, secretsOfCredentials, storedProxies, settings] =
    await Promise.all([
      list('SELECT id, name, payload FROM hosts ORDER BY groupId, orderIndex, createdAt'),
      readAllSecrets(handle, hostSecrets),
      list('SELECT id, name, payload FROM credentials ORDER BY name COLLATE NOCASE, createdAt, id'),
      readAllSecrets(handle, credentialSecrets),
      list('SELECT id, payload FROM network_proxies ORDER BY id'),
      getSharedSettingsForExport(handle),
    ]);
  const networkProxies = await Promise.all(
    storedProxies.map((proxy) => withProxyPassword(handle, proxy as unknown as StoredProxy)),
  );
  const proxies = new Map(networkProxies.map((proxy) => [proxy.id, proxy]));
  return {
    version: '1',
    networkProxies: networkProxies.map(
      ({ id, name, type, address, port, username, password, createdAt, updatedAt, ...others }) => ({
        id,
        name,
        type,
        address,
        port,
        username,
        password,
        createdAt,
        updatedAt,
        ...others,
      }),
    ),
    exportedAt: Date.now(),
    hosts: hosts.map((host) => {
      const { password, otpSecret, ...texts } = secretsOfHosts.get(host.id) ?? {};
      const proxy = proxies.get(String(host.proxyId));
      return {
        ...withPrivateTexts(host, texts),
        ...(password && { password }),
        ...(otpSecret && { otpSecret }),
        // For clients that know no separate proxies.
        ...(proxy && {
          proxyType: proxy.type,
          proxyAddress: proxy.address,
          proxyPort: proxy.port,
          proxyUsername: proxy.username,
          proxyPassword: proxy.password,
        }),
      };
    }),
    credentials: credentials.map((credential) => ({
      ...credential,
      ...secretsOfCredentials.get(credential.id),
    })),
    hostGroups: await getJSONValue<SyncRecord[]>(handle, hostGroupsKey, []),
    snippets: await list('SELECT id, name, payload FROM snippets ORDER BY groupId, orderIndex, createdAt'),
    snippetGroups: await list('SELECT id, name, payload FROM snippet_groups ORDER BY orderIndex, createdAt'),
    portForwards: await list('SELECT id, payload FROM port_forwards'),
    terminalThemes: await list('SELECT id, payload FROM terminal_themes'),
    sftpFavoritePaths: await getJSONValue<SyncRecord[]>(handle, sftpFavoritePathsKey, []),
    settings: settingsForSyncExport(settings),
    assetLogos: await getJSONValue<SyncAssetLogo[]>(handle, assetLogosKey, []),
  };
}

async function getSharedSettingsForExport(handle: DatabaseHandle): Promise<Record<string, unknown> | null> {
  const stored = await getJSONValue<unknown>(handle, sharedSettingsKey, null);
  if (!isPlainRecord(stored)) return null;
  // The part of the assistant is whole even where nobody has used it: filled in later, it would look changed.
  const whole = await hydrateAIInSettings(handle, { ...stored, ai: asPlainRecord(stored.ai) });
  return hydrateZorvaneInSettings(handle, whole);
}

/** A record that was left out would be deleted on every other device. */
function parseAll(rows: StoredRow[], damaged?: StoredRow[]): SyncRecord[] {
  return rows.flatMap((row) => {
    try {
      return [JSON.parse(row.payload)];
    } catch {
      // The parser's message would quote the record.
      if (!damaged) throw new DamagedRecordError('A stored record is damaged.');
      damaged.push(row);
      return [];
    }
  });
}

export class DamagedRecordError extends Error {}

import { asPlainRecord, isPlainRecord } from '#contract/plain-record.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { CloudSyncConfig, Lineage } from '#contract/ssh/sync-config.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { AppError } from '#core/errors/app-error.ts';
import { reportError } from '#core/errors/report-error.ts';
import { createDefaultCloudSyncConfig, normalizeAutoSyncIntervalSeconds } from './cloud-sync-defaults.ts';
import { forgetAllSnapshots, keepFormer, tidySnapshots } from './kept-snapshot-records.ts';
import { lastSyncDataKey, readLastSyncData, writeLastSyncData } from './last-sync-data.ts';
import { recordSyncDiagnostic } from './sync-diagnostics.ts';
import { deleteSyncSecrets, readSyncSecrets, sealSyncSecrets, writeSyncSecrets } from './sync-secrets.ts';

export const cloudSyncConfigKey = 'cloud_sync_config_v4';

type StoredConfig = Record<string, unknown> & {
  ownerAccountId: string;
  lastSyncDataId?: unknown;
  lastSyncLineage?: Lineage;
};

/** What decides whether and when to sync. */
export type CloudSyncPlan = Pick<
  CloudSyncConfig,
  'ownerAccountId' | 'ownerAccountMail' | 'autoSyncEnabled' | 'autoSyncIntervalSeconds' | 'lastSyncVersion'
>;

/** Null when sync isn't configured. Touches no secret. */
export async function loadCloudSyncPlan(handle: DatabaseHandle): Promise<CloudSyncPlan | null> {
  const stored = await readStoredConfig(handle);
  if (!stored) return null;
  const { ownerAccountId, ownerAccountMail, autoSyncEnabled, autoSyncIntervalSeconds, lastSyncVersion } = {
    ...createDefaultCloudSyncConfig(stored.ownerAccountId, ''),
    ...(stored as Partial<CloudSyncConfig>),
  };
  return {
    ownerAccountId,
    ownerAccountMail,
    autoSyncEnabled,
    autoSyncIntervalSeconds: normalizeAutoSyncIntervalSeconds(autoSyncIntervalSeconds),
    lastSyncVersion,
  };
}

/** Null when sync isn't configured. */
export async function loadCloudSyncConfig(handle: DatabaseHandle): Promise<CloudSyncConfig | null> {
  const stored = await readStoredConfig(handle);
  if (!stored) return null;
  const { lastSyncDataId, ...record } = stored;
  const { ownerAccountId, ownerAccountMail } = record;
  const mail = typeof ownerAccountMail === 'string' ? ownerAccountMail : '';
  const defaults = createDefaultCloudSyncConfig(ownerAccountId, mail);
  const config: Record<string, unknown> = { ...defaults, ...record, ownerAccountMail: mail };
  for (const [name, settings] of Object.entries(defaults)) {
    if (isPlainRecord(settings)) config[name] = { ...settings, ...asPlainRecord(stored[name]) };
  }
  config.autoSyncIntervalSeconds = normalizeAutoSyncIntervalSeconds(stored.autoSyncIntervalSeconds);
  config.localDirty = stored.localDirty ?? false;
  config.localRevision = stored.localRevision ?? 0;
  const lastSyncData = stored.lastSyncData ?? (await readLastSyncData(handle, lastSyncDataId));
  if (lastSyncData) config.lastSyncData = lastSyncData;
  return (await readSyncSecrets(handle, config)) as unknown as CloudSyncConfig;
}

export async function persistCloudSyncConfig(handle: DatabaseHandle, config: CloudSyncConfig): Promise<void> {
  const { lastSyncData = null, ...settings } = config;
  const [record, stored] = await Promise.all([
    writeSyncSecrets(handle, settings),
    readStoredConfig(handle).catch(() => null),
  ]);
  const former = stored?.lastSyncLineage;
  const isOther = config.lastSyncLineage?.id !== former?.id;
  if (isOther && former) {
    const { id, generation } = former;
    const { lastSyncVersion: version, lastSyncDeviceId: deviceId } = stored as Partial<CloudSyncConfig>;
    await keepFormer(handle, { id, generation, version: Number(version), deviceId }, lastSyncDataKey);
  }
  const lastSyncDataId = await writeLastSyncData(handle, lastSyncData, stored?.lastSyncDataId);
  const autoSyncIntervalSeconds = normalizeAutoSyncIntervalSeconds(config.autoSyncIntervalSeconds);
  await setJSONValue(handle, cloudSyncConfigKey, { ...record, autoSyncIntervalSeconds, lastSyncDataId });
  if (isOther && config.lastSyncLineage) {
    await tidySnapshots(handle, config.lastSyncLineage, lastSyncData?.length ?? 1);
  }
}

/** Touches no secret. */
export const hasStoredConfig = async (handle: DatabaseHandle): Promise<boolean> =>
  (await readStoredConfig(handle)) !== null;

/** Works on a damaged record too. */
export async function removeCloudSyncConfig(handle: DatabaseHandle): Promise<void> {
  const stored = await readStoredConfig(handle).catch(() => null);
  await deleteSyncSecrets(handle);
  await setJSONValue(handle, cloudSyncConfigKey, null);
  await writeLastSyncData(handle, null, undefined);
  await forgetAllSnapshots(handle, stored?.lastSyncLineage);
}

/**
 * For a change of local data, in its transaction. Touches no secret, so that a host can be saved while they are out of
 * reach. False when there is nothing to mark: sync isn't configured, or its record is damaged and has to be set up anew.
 */
export async function markCloudSyncLocalDirty(handle: DatabaseHandle): Promise<boolean> {
  const stored = await readStoredConfig(handle).catch((error) => {
    if (!(error instanceof AppError)) throw error;
    reportError(error);
    return null;
  });
  if (!stored) return false;
  await setJSONValue(handle, cloudSyncConfigKey, {
    ...stored,
    localDirty: true,
    // The clock may have been set back.
    localDirtyAt: Math.max(Number(stored.localDirtyAt ?? 0), Date.now()),
    localRevision: Number(stored.localRevision ?? 0) + 1,
  });
  return true;
}

/** Resolves to whether there was something to seal. */
export async function sealPlaintextSyncConfig(handle: DatabaseHandle): Promise<boolean> {
  const row = await handle.first<{ value: string }>(
    `SELECT value FROM app_kv WHERE key = ? AND json_valid(value) AND value LIKE '%"plain:v1:%'`,
    [cloudSyncConfigKey],
  );
  if (!row) return false;
  const config = JSON.parse(row.value);
  await sealSyncSecrets(handle, config);
  await setJSONValue(handle, cloudSyncConfigKey, config);
  return true;
}

async function readStoredConfig(handle: DatabaseHandle): Promise<StoredConfig | null> {
  const stored = await readJSON(handle);
  if (stored === null) return null;
  if (isPlainRecord(stored) && typeof stored.ownerAccountId === 'string' && stored.ownerAccountId.trim()) {
    return stored as StoredConfig;
  }
  const error = new AppError('errors:sync.configInvalid');
  recordSyncDiagnostic('load-configuration', error, { reason: 'invalid-owner-id' });
  throw error;
}

async function readJSON(handle: DatabaseHandle): Promise<unknown> {
  try {
    return await getJSONValue<unknown>(handle, cloudSyncConfigKey, null);
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error;
    // The parser's own message would quote the record.
    throw new AppError('errors:sync.configInvalid', undefined, {
      cause: new SyntaxError('This is no JSON.'),
    });
  }
}

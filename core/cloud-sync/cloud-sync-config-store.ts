// The one owner of the sync configuration. Each operation is a transaction, so they run one after another. Callers may
// hold the local data queue; nothing here waits for it.

import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { AppError } from '#core/errors/app-error.ts';
import { reportError } from '#core/errors/report-error.ts';
import { subscribeCloudSyncLocalChanges } from '#core/local-data/local-change-events.ts';
import { notifyCloudSyncConfigChanged, notifyCloudSyncScheduleChanged } from './cloud-sync-changes.ts';
import {
  type CloudSyncPlan,
  hasStoredConfig,
  loadCloudSyncConfig,
  loadCloudSyncPlan,
  persistCloudSyncConfig,
  removeCloudSyncConfig,
} from './cloud-sync-config-record.ts';
import { deleteSyncPassphrase, readSyncPassphrase, writeSyncPassphrase } from './sync-passphrase.ts';

// The mark of a local change stands in the configuration.
subscribeCloudSyncLocalChanges(notifyCloudSyncConfigChanged);

/** Null when sync isn't configured. */
export const getCloudSyncConfig = (): Promise<CloudSyncConfig | null> => inTransaction(loadCloudSyncConfig);

/** Cheap enough to be read again and again. Null when sync isn't configured. */
export const getCloudSyncPlan = async (): Promise<CloudSyncPlan | null> =>
  loadCloudSyncPlan(await openVelmoraDatabase());

/** Also while its secrets are out of reach. */
export const isCloudSyncConfigured = (): Promise<boolean> => inTransaction(hasStoredConfig);

/** A password is remembered with it, and null forgets the one that was. */
export async function saveCloudSyncConfig(
  config: CloudSyncConfig,
  passphrase?: string | null,
): Promise<void> {
  await inTransaction(async (handle) => {
    await persistCloudSyncConfig(handle, config);
    if (passphrase) await writeSyncPassphrase(handle, passphrase);
    else if (passphrase === null) await deleteSyncPassphrase(handle);
  });
  notifyCloudSyncConfigChanged();
  notifyCloudSyncScheduleChanged();
}

/** Resolves to what was written, or to null when sync isn't configured. An updater may return nothing. */
export async function updateCloudSyncConfig(
  // biome-ignore lint/suspicious/noConfusingVoidType: an updater that only checks has no return statement.
  update: (config: CloudSyncConfig) => CloudSyncConfig | null | undefined | void,
): Promise<CloudSyncConfig | null> {
  const written = await inTransaction(async (handle) => {
    const config = await loadCloudSyncConfig(handle);
    if (!config) return null;
    const next = update(config) ?? config;
    await persistCloudSyncConfig(handle, next);
    return next;
  });
  if (written) notifyCloudSyncConfigChanged();
  return written;
}

/** Replaces local data and configuration together: when anything fails, both are as they were. */
export async function commitCloudSyncData(
  update: (config: CloudSyncConfig) => CloudSyncConfig,
  replaceData: (handle: DatabaseHandle) => Promise<void>,
): Promise<CloudSyncConfig> {
  const database = await openVelmoraDatabase();
  const written = await database.exclusiveTransaction(async (handle) => {
    const config = await loadCloudSyncConfig(handle);
    if (!config) throw new AppError('errors:sync.configRemoved');
    const next = update(config);
    await replaceData(handle);
    await persistCloudSyncConfig(handle, next);
    return next;
  });
  notifyCloudSyncConfigChanged();
  return written;
}

/** Also ends a damaged configuration. The remembered password goes too. */
export async function clearCloudSyncConfig(): Promise<void> {
  await inTransaction(removeCloudSyncConfig);
  notifyCloudSyncConfigChanged();
  notifyCloudSyncScheduleChanged();
  await forgetSyncPassphrase().catch(reportError);
}

/** Null when the user has to type it. */
export const getRememberedSyncPassphrase = (): Promise<string | null> => inTransaction(readSyncPassphrase);

export async function rememberSyncPassphrase(passphrase: string): Promise<void> {
  await inTransaction((handle) => writeSyncPassphrase(handle, passphrase));
  notifyCloudSyncScheduleChanged();
}

export async function forgetSyncPassphrase(): Promise<void> {
  await inTransaction(deleteSyncPassphrase);
  notifyCloudSyncScheduleChanged();
}

const inTransaction = async <Result>(work: (handle: DatabaseHandle) => Promise<Result>): Promise<Result> =>
  (await openVelmoraDatabase()).transaction(work);

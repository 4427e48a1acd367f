import type { Database } from '#contract/platform/database.ts';
import { setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { AppError } from '#core/errors/app-error.ts';
import { reportError } from '#core/errors/report-error.ts';
import { withLocalDataAccess } from '#core/local-data/local-data-queue.ts';
import { readSharedSettings, sharedSettingsKey } from '#core/local-data/shared-settings.ts';
import { requireAccess } from './zorvane-assets.ts';
import { getActiveZorvaneProfile, type ZorvaneProfile, type ZorvaneSettings } from './zorvane-profile.ts';
import { sealZorvaneSecrets, withoutZorvaneSecrets } from './zorvane-secrets.ts';
import { withReadableSecrets } from './zorvane-settings-record.ts';

type SharedSettings = Record<string, unknown>;

/** With their secrets. An instance whose secrets can't be read is marked; the others work. */
export const getZorvaneSettings = (): Promise<ZorvaneSettings> => withLocalDataAccess(readSettings);

async function readSettings(): Promise<ZorvaneSettings> {
  const database = await openVelmoraDatabase();
  const shared = await readSharedSettings(database);
  const settings = await withReadableSecrets(database, shared);
  const isCurrent = JSON.stringify(shared.zorvane) === JSON.stringify(withoutZorvaneSecrets(settings));
  if (shared.zorvane !== undefined && !isCurrent) {
    // While they can't be sealed they stay readable, and the next call tries again.
    await replaceOlderRecord(database, shared, settings).catch(reportError);
  }
  return settings;
}

/** One that can be asked, with its secrets. A blank id stands for the active one. */
export async function requireZorvaneProfile(id: string): Promise<ZorvaneProfile> {
  const settings = await getZorvaneSettings();
  const wanted = id.trim();
  const profile = wanted
    ? settings.profiles.find((each) => each.id === wanted)
    : getActiveZorvaneProfile(settings);
  if (!profile) throw new AppError('errors:zorvane.instanceMissing');
  requireAccess(profile);
  return profile;
}

/** An earlier version wrote it, and may have left its cache of assets too. */
async function replaceOlderRecord(
  database: Database,
  shared: SharedSettings,
  settings: ZorvaneSettings,
): Promise<void> {
  await database.transaction(async (handle) => {
    const zorvane = await sealZorvaneSecrets(handle, settings);
    await setJSONValue(handle, sharedSettingsKey, { ...shared, zorvane });
    await handle.run("DELETE FROM app_kv WHERE key GLOB 'zorvane_cache_v1:*'");
  });
  // Secrets in clear would stay in the unused parts of the file and in its log.
  await database.script('VACUUM; PRAGMA wal_checkpoint(TRUNCATE)');
}

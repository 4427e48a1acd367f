import type { Database } from '#contract/platform/database.ts';
import { setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { reportError } from '#core/errors/report-error.ts';
import { withLocalDataAccess } from '#core/local-data/local-data-queue.ts';
import { mergeEdit } from '#core/local-data/merge-edit.ts';
import { readSharedSettings, sharedSettingsKey } from '#core/local-data/shared-settings.ts';
import type { ZorvaneProfile, ZorvaneSettings } from './zorvane-profile.ts';
import { sealZorvaneSecrets, withoutZorvaneSecrets } from './zorvane-secrets.ts';
import { updateZorvaneSettings, withReadableSecrets } from './zorvane-settings-record.ts';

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

export const selectZorvaneProfile = (id: string): Promise<void> =>
  change((settings) => ({ ...settings, activeProfileId: id }));

/** In its place, or at the end. For `opened` see `mergeEdit`. */
export const saveZorvaneProfile = (
  profile: ZorvaneProfile,
  opened: ZorvaneProfile | null,
  isActive = false,
): Promise<void> =>
  change(({ activeProfileId, profiles, ...others }) => ({
    ...others,
    activeProfileId: isActive ? profile.id : activeProfileId,
    profiles: profiles.some(({ id }) => id === profile.id)
      ? profiles.map((other) => (other.id === profile.id ? mergeEdit(other, opened, profile) : other))
      : [...profiles, profile],
  }));

/** Where the active one goes, the first of the others takes its place. */
export const deleteZorvaneProfile = (id: string): Promise<void> =>
  change((settings) => ({ ...settings, profiles: settings.profiles.filter((profile) => profile.id !== id) }));

/** The result stays here: it holds secrets. */
async function change(decide: (stored: ZorvaneSettings) => ZorvaneSettings): Promise<void> {
  await updateZorvaneSettings(decide);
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

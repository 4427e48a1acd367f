import { isPlainRecord } from '#contract/plain-record.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';
import { reportError } from '#core/errors/report-error.ts';
import { localDataMutation } from '#core/local-data/local-data-mutation.ts';
import { readSharedSettings, writeSharedSettings } from '#core/local-data/shared-settings.ts';
import { normalizeZorvaneSettings, type ZorvaneSettings } from './zorvane-profile.ts';
import {
  deleteZorvaneSecrets,
  fillInZorvaneSecrets,
  hasSecrets,
  sealZorvaneSecrets,
} from './zorvane-secrets.ts';

type SharedSettings = Record<string, unknown>;

/** Changes what is stored by now, whatever a screen has read before. An empty secret removes what is stored. */
export const updateZorvaneSettings = localDataMutation(
  async (
    handle,
    change: (stored: ZorvaneSettings, handle: DatabaseHandle) => ZorvaneSettings | Promise<ZorvaneSettings>,
  ): Promise<ZorvaneSettings> => {
    const stored = await withReadableSecrets(handle, await readSharedSettings(handle));
    const settings = normalizeZorvaneSettings(await change(stored, handle));
    const { zorvane } = await moveZorvaneSecretsOut(handle, { zorvane: settings });
    await writeSharedSettings(handle, 'zorvane', zorvane);
    return settings;
  },
);

export const withReadableSecrets = (
  handle: DatabaseHandle,
  shared: SharedSettings,
): Promise<ZorvaneSettings> =>
  fillInZorvaneSecrets(handle, normalizeZorvaneSettings(shared.zorvane), (profile, error) => {
    reportError(error);
    return { ...profile, isLocked: true };
  });

/** For the stored record on its way to other devices: the result holds the secrets in clear. */
export async function hydrateZorvaneInSettings(
  handle: DatabaseHandle,
  stored: SharedSettings,
): Promise<SharedSettings> {
  if (!isPlainRecord(stored.zorvane)) return stored;
  return {
    ...stored,
    // Other devices would take missing ones for removed.
    zorvane: await fillInZorvaneSecrets(handle, normalizeZorvaneSettings(stored.zorvane), (_, error) => {
      throw error;
    }),
  };
}

/** For the stored record of an earlier version, which kept them in there. Without any it is returned as it is. */
export async function sealClearZorvaneSecrets(
  handle: DatabaseHandle,
  stored: SharedSettings,
): Promise<SharedSettings> {
  if (!normalizeZorvaneSettings(stored.zorvane).profiles.some(hasSecrets)) return stored;
  // It may have left its cache of assets too.
  await handle.run("DELETE FROM app_kv WHERE key GLOB 'zorvane_cache_v1:*'");
  const settings = await withReadableSecrets(handle, stored);
  return { ...stored, zorvane: await sealZorvaneSecrets(handle, settings) };
}

/**
 * For a record from another device, in the transaction that then stores the result. Its secrets replace all that were
 * here: what it doesn't have was removed there.
 */
export async function moveZorvaneSecretsOut(
  handle: DatabaseHandle,
  received: SharedSettings,
): Promise<SharedSettings> {
  const settings = normalizeZorvaneSettings(received.zorvane);
  const before = normalizeZorvaneSettings((await readSharedSettings(handle)).zorvane);
  const remaining = new Set(settings.profiles.map(({ id }) => id));
  const removed = before.profiles.filter(({ id }) => !remaining.has(id));
  await Promise.all(removed.map(({ id }) => deleteZorvaneSecrets(handle, id)));
  const zorvane = await sealZorvaneSecrets(handle, settings);
  return isPlainRecord(received.zorvane) ? { ...received, zorvane } : received;
}

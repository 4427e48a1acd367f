import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { AppError } from '#core/errors/app-error.ts';
import { withLocalDataAccess } from '#core/local-data/local-data-queue.ts';
import { readSharedSettings } from '#core/local-data/shared-settings.ts';
import { tellOfInstance } from './instance-assets.ts';
import { requireAccess } from './zorvane-assets.ts';
import {
  getActiveZorvaneProfile,
  getZorvaneProfileLabel,
  type ZorvaneProfile,
  type ZorvaneSettings,
} from './zorvane-profile.ts';
import { withReadableSecrets } from './zorvane-settings-record.ts';

const chosenHereKey = 'zorvane_instance_here';

/** With their secrets. An instance whose secrets can't be read is marked; the others work. */
export const getZorvaneSettings = (): Promise<ZorvaneSettings> =>
  withLocalDataAccess(async () => {
    const database = await openVelmoraDatabase();
    const settings = await withReadableSecrets(database, await readSharedSettings(database));
    for (const profile of settings.profiles)
      tellOfInstance(profile.id, { label: getZorvaneProfileLabel(profile) });
    const chosen = await getJSONValue(database, chosenHereKey, '');
    if (settings.profiles.some(({ id }) => id === chosen)) return { ...settings, activeProfileId: chosen };
    if (settings.activeProfileId) await setJSONValue(database, chosenHereKey, settings.activeProfileId);
    return settings;
  });

/** What is active belongs to the device: another one's choice would put other servers in place of those that one looks at. */
export const chooseInstanceHere = async (id: string): Promise<void> =>
  setJSONValue(await openVelmoraDatabase(), chosenHereKey, id);

/** A profile that can be asked, with its secrets. A blank id stands for the active one. */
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

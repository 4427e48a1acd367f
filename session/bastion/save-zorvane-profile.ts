/*
 * Merges one edited profile into the stored settings, and on request makes it the active one.
 */
import { requireCredential } from '#core/credentials/credential-records.ts';
import type { Opened } from '#core/local-data/edit-conflict.ts';
import { mergeEdit } from '#core/local-data/merge-edit.ts';
import { chooseInstanceHere } from './stored-zorvane-settings.ts';
import type { ZorvaneProfile } from './zorvane-profile.ts';
import { updateZorvaneSettings } from './zorvane-settings-record.ts';

/** In its place, or at the end. For `opened` see `mergeEdit`. */
export async function saveZorvaneProfile(
  profile: ZorvaneProfile,
  opened: Opened<ZorvaneProfile> | null,
  isActive = false,
): Promise<void> {
  // Works on the settings as they are at the time of the update, so profiles added meanwhile stay.
  await updateZorvaneSettings(async ({ activeProfileId, profiles, ...others }, handle) => {
    const stored = profiles.find(({ id }) => id === profile.id) ?? null;
    const saved = mergeEdit(stored, opened, profile);
    if (saved.credentialId) await requireCredential(handle, saved.credentialId);
    return {
      ...others,
      activeProfileId: isActive ? profile.id : activeProfileId,
      profiles: stored ? profiles.map((other) => (other === stored ? saved : other)) : [...profiles, saved],
    };
  });
  // Runs only after the update has succeeded. The shared `activeProfileId` alone would not do: a
  // choice made on this device outranks it.
  if (isActive) await chooseInstanceHere(profile.id);
}

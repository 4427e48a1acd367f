import type { Opened } from '#core/local-data/edit-conflict.ts';
import { mergeEdit } from '#core/local-data/merge-edit.ts';
import type { ZorvaneProfile } from './zorvane-profile.ts';
import { updateZorvaneSettings } from './zorvane-settings-record.ts';

/** In its place, or at the end. For `opened` see `mergeEdit`. */
export async function saveZorvaneProfile(
  profile: ZorvaneProfile,
  opened: Opened<ZorvaneProfile> | null,
  isActive = false,
): Promise<void> {
  await updateZorvaneSettings(({ activeProfileId, profiles, ...others }) => ({
    ...others,
    activeProfileId: isActive ? profile.id : activeProfileId,
    profiles: profiles.some(({ id }) => id === profile.id)
      ? profiles.map((other) => (other.id === profile.id ? mergeEdit(other, opened, profile) : other))
      : [...profiles, mergeEdit(null, opened, profile)],
  }));
}

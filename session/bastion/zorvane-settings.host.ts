import { chooseInstanceHere, getZorvaneSettings } from './stored-zorvane-settings.ts';
import { isConnected } from './zorvane-assets.ts';
import type { ZorvaneInstances } from './zorvane-profile.ts';
import { updateZorvaneSettings } from './zorvane-settings-record.ts';

/** What lists show of them: no secret. */
export async function listZorvaneInstances(): Promise<ZorvaneInstances> {
  const { activeProfileId, profiles } = await getZorvaneSettings();
  return {
    activeProfileId,
    profiles: profiles.map((profile) => {
      const { id, name, baseUrl, accountUsername, credentialId, sshPort, sshProxyEnabled } = profile;
      const shown = { id, name, baseUrl, accountUsername, credentialId, sshPort, sshProxyEnabled };
      return { ...shown, isConnected: isConnected(profile) };
    }),
  };
}

export async function selectZorvaneProfile(id: string): Promise<void> {
  await updateZorvaneSettings((settings) => ({ ...settings, activeProfileId: id }));
  await chooseInstanceHere(id);
}

/** Where the active one goes, the first of the others takes its place. */
export async function deleteZorvaneProfile(id: string): Promise<void> {
  await updateZorvaneSettings((settings) => ({
    ...settings,
    profiles: settings.profiles.filter((profile) => profile.id !== id),
  }));
}

/*
 * Ties the id of the active instance into the calls that a list of its assets needs, so that the
 * list never handles the id itself. Each call of the finder reads the instances again. Label, port
 * and `isConnected` are values of that moment: to see a changed profile, run the finder again.
 */
import type { SessionPurpose } from '#contract/ssh/connection.ts';
import { instanceAssetsState, unknownAssets } from './instance-assets.ts';
import { zorvaneAssetHost } from './zorvane-asset-host.ts';
import { loadZorvaneSSHAssets } from './zorvane-assets.host.ts';
import type { ZorvaneAsset } from './zorvane-assets.ts';
import { getActiveZorvaneProfile, getZorvaneProfileLabel } from './zorvane-profile.ts';
import { listZorvaneInstances } from './zorvane-settings.host.ts';

type OpenAssetSession = (
  profileId: string,
  asset: ZorvaneAsset,
  options: { purpose: SessionPurpose },
) => string;

/** Finds the active instance with all that a list of its assets does. Null while none is registered. */
export const activeBastionFinder = (openSession: OpenAssetSession) => async () => {
  const profile = getActiveZorvaneProfile(await listZorvaneInstances());
  if (!profile) return null;
  const { id } = profile;
  return {
    id,
    label: getZorvaneProfileLabel(profile),
    port: profile.sshPort,
    isConnected: profile.isConnected,
    // Read at each call, so it follows the state; an instance without an entry there gives
    // `unknownAssets`.
    known: () => instanceAssetsState.get()[id] ?? unknownAssets,
    loadAssets: () => loadZorvaneSSHAssets(id),
    assetHost: (asset: ZorvaneAsset) => zorvaneAssetHost(id, asset),
    openSession: (asset: ZorvaneAsset, options: { purpose: SessionPurpose }) =>
      openSession(id, asset, options),
  };
};

/*
 * Presents a bastion asset in the shape of a saved host, with an id built from profile and asset.
 */
import type { Host } from '#core/hosts/host.ts';
import { hostDefaults } from '#core/hosts/host-records.ts';
import type { ZorvaneAsset } from './zorvane-assets.ts';

/** Seconds. */
export const connectTimeout = 15;

export const zorvaneAssetHostId = (profileId: string, assetId: string): string =>
  `zorvane:${profileId}:${assetId}`;

/** The asset as if it were a saved host. Its address is for display: the way there leads over the gateway. */
export function zorvaneAssetHost(profileId: string, { id, title, extra }: ZorvaneAsset): Host {
  // A text that is blank after trimming is left out below, so the value from `hostDefaults`
  // stands.
  const [logo, remark, username] = [extra.logo, extra.remark, extra.username].map((text) => text.trim());
  const now = Date.now();
  return {
    ...hostDefaults,
    id: zorvaneAssetHostId(profileId, id),
    name: title,
    ...placeOf(extra.network.trim()),
    authMode: 'credential',
    connectTimeout,
    restrictedShell: extra.restrictedShell,
    sshKeepAlive: !extra.restrictedShell,
    ...(logo && { logo }),
    ...(remark && { remark }),
    ...(username && { username }),
    createdAt: now,
    updatedAt: now,
  };
}

function placeOf(network: string): Pick<Host, 'address' | 'port'> {
  if (!network) return { address: 'Zorvane', port: 22 };
  const place = URL.parse(`ssh://${network}`);
  return { address: place?.hostname || network, port: Number(place?.port) || 22 };
}

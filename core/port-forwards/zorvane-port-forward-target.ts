const prefix = 'zorvane:';

export interface ZorvanePortForwardTarget {
  /** Empty in rules that name no instance. */
  profileId: string;
  assetId: string;
}

/** What a rule has as its `hostId` when it goes through a bastion's asset. */
export function buildZorvanePortForwardTarget(profileId: string, assetId: string): string {
  const [profile, asset] = [profileId, assetId].map((part) => encodeURIComponent(part.trim()));
  return prefix + (profile ? `${profile}/${asset}` : asset);
}

/** Null for a saved host. A part that can't be read is empty. */
export function parseZorvanePortForwardTarget(text: string): ZorvanePortForwardTarget | null {
  if (!isZorvanePortForwardTarget(text)) return null;
  const target = text.trim().slice(prefix.length);
  const slash = target.indexOf('/');
  return {
    profileId: slash < 0 ? '' : decode(target.slice(0, slash)),
    assetId: decode(target.slice(slash + 1)),
  };
}

export const isZorvanePortForwardTarget = (text: string): boolean => text.trim().startsWith(prefix);

function decode(part: string): string {
  try {
    return decodeURIComponent(part).trim();
  } catch {
    return '';
  }
}

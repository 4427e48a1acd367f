import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { ZorvaneProfile, ZorvaneSettings } from './zorvane-profile.ts';

// The settings are stored with empty secrets. Those of a profile are sealed together, as one text.

type ProfileSecrets = Pick<ZorvaneProfile, (typeof secretFields)[number] | 'customHeaders'>;

const secretFields = [
  'apiToken',
  'basicAuthPassword',
  'mtlsP12Data',
  'mtlsP12Password',
  'upstreamProxyPassword',
] as const;

/** Rejects when they can't be read. Those that an earlier version has stored in clear are newer than sealed ones. */
export async function fillInZorvaneSecrets(
  handle: DatabaseHandle,
  settings: ZorvaneSettings,
): Promise<ZorvaneSettings> {
  const profiles = settings.profiles.map(async (profile) => {
    const sealed = await handle.secrets.read(secretName(profile.id));
    return sealed ? withSecrets(profile, JSON.parse(sealed)) : profile;
  });
  return { ...settings, profiles: await Promise.all(profiles) };
}

/** Resolves to the settings without them. */
export async function sealZorvaneSecrets(
  handle: DatabaseHandle,
  settings: ZorvaneSettings,
): Promise<ZorvaneSettings> {
  await Promise.all(
    settings.profiles.map((profile) =>
      handle.secrets.write(secretName(profile.id), JSON.stringify(secretsOf(profile))),
    ),
  );
  return withoutZorvaneSecrets(settings);
}

export const deleteZorvaneSecrets = (handle: DatabaseHandle, profileId: string): Promise<void> =>
  handle.secrets.delete(secretName(profileId));

export const withoutZorvaneSecrets = (settings: ZorvaneSettings): ZorvaneSettings => ({
  ...settings,
  profiles: settings.profiles.map((profile) => ({
    ...profile,
    ...Object.fromEntries(secretFields.map((field) => [field, ''])),
    customHeaders: profile.customHeaders.map(({ name }) => ({ name, value: '' })),
  })),
});

const secretsOf = ({
  apiToken,
  basicAuthPassword,
  mtlsP12Data,
  mtlsP12Password,
  upstreamProxyPassword,
  customHeaders,
}: ZorvaneProfile): ProfileSecrets => ({
  apiToken,
  basicAuthPassword,
  mtlsP12Data,
  mtlsP12Password,
  upstreamProxyPassword,
  customHeaders,
});

function withSecrets(profile: ZorvaneProfile, sealed: ProfileSecrets): ZorvaneProfile {
  const inClear = secretFields.filter((field) => profile[field]);
  return {
    ...profile,
    ...sealed,
    ...Object.fromEntries(inClear.map((field) => [field, profile[field]])),
    ...(profile.customHeaders.some(({ value }) => value) && { customHeaders: profile.customHeaders }),
  };
}

const secretName = (profileId: string): string => `zorvane/${profileId}`;

/*
 * Splits the secrets of the profiles from the settings before these are stored, and joins the two
 * again after loading. Each profile has one entry in the secret store, named after its id, with
 * all its secrets as JSON. An entry that can't be read marks only its own profile, and saving that
 * profile untouched keeps the entry.
 */
import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { ZorvaneProfile, ZorvaneSettings } from './zorvane-profile.ts';

// The settings are stored with empty secrets. Those of a profile are sealed together, as one text.

type ProfileSecrets = Pick<ZorvaneProfile, (typeof secretFields)[number] | 'customHeaders'>;

/**
 * Sealing, blanking and the check for secrets all go through this list, so a field added here is
 * covered by each. Custom headers are handled apart, as only their values are blanked.
 */
const secretFields = [
  'apiToken',
  'basicAuthPassword',
  'mtlsP12Data',
  'mtlsP12Password',
  'upstreamProxyPassword',
] as const;

/**
 * A profile whose secrets can't be read goes to `onUnreadable`. Those that an earlier version has stored in clear are
 * newer than sealed ones.
 */
export async function fillInZorvaneSecrets(
  handle: DatabaseHandle,
  settings: ZorvaneSettings,
  onUnreadable: (profile: ZorvaneProfile, error: unknown) => ZorvaneProfile,
): Promise<ZorvaneSettings> {
  const profiles = settings.profiles.map(async (profile) => {
    // Caught for each profile, so that one broken entry, or one that isn't JSON, doesn't cost the
    // others theirs.
    try {
      const sealed = await handle.secrets.read(secretName(profile.id));
      return sealed ? withSecrets(profile, JSON.parse(sealed)) : profile;
    } catch (error) {
      return onUnreadable(profile, error);
    }
  });
  return { ...settings, profiles: await Promise.all(profiles) };
}

/** Resolves to the settings without them. */
export async function sealZorvaneSecrets(
  handle: DatabaseHandle,
  settings: ZorvaneSettings,
): Promise<ZorvaneSettings> {
  // A locked profile with empty secrets is passed over, because writing it would replace the
  // stored ones with nothing. Once a secret is entered it is written again. If a write fails, the
  // caller never gets the blanked settings.
  await Promise.all(
    settings.profiles
      .filter((profile) => !profile.isLocked || hasSecrets(profile))
      .map((profile) => handle.secrets.write(...storedSecretsOf(profile))),
  );
  return withoutZorvaneSecrets(settings);
}

export const deleteZorvaneSecrets = (handle: DatabaseHandle, profileId: string): Promise<void> =>
  handle.secrets.delete(secretName(profileId));

/**
 * Drops isLocked as well: it describes one attempt at reading, not the profile.
 */
const withoutZorvaneSecrets = (settings: ZorvaneSettings): ZorvaneSettings => ({
  ...settings,
  profiles: settings.profiles.map(({ isLocked: _, ...profile }) => ({
    ...profile,
    ...Object.fromEntries(secretFields.map((field) => [field, ''])),
    customHeaders: profile.customHeaders.map(({ name }) => ({ name, value: '' })),
  })),
});

/** Name and text. */
export function storedSecretsOf(profile: ZorvaneProfile): [string, string] {
  // The profile p gives the name zorvane/p and one JSON object, whose headers include their names.
  const secrets = [...secretFields, 'customHeaders' as const].map((field) => [field, profile[field]]);
  return [secretName(profile.id), JSON.stringify(Object.fromEntries(secrets))];
}

/**
 * A header with a name but no value doesn't count.
 */
export const hasSecrets = (profile: ZorvaneProfile): boolean =>
  secretFields.some((field) => profile[field]) || profile.customHeaders.some(({ value }) => value);

/**
 * Later spreads win: a token in clear replaces the sealed one, while an empty field takes the
 * sealed value. Headers are taken from one side as a whole, never mixed.
 */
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

/*
 * Turns a stored private key into a public key registered at the instance, and returns the profile
 * fields that describe it. Nothing is saved here: callers spread the result into the profile that
 * they store.
 */
import { getCredential, getCredentialSecrets } from '#core/credentials/credential-store.host.ts';
import { deriveAuthorizedPublicKey } from '#core/credentials/ssh-key-tools.ts';
import { AppError } from '#core/errors/app-error.ts';
import { readTrimmedText } from '#core/record-reader.ts';
import { platform } from '#platform/platform.ts';
import { requestZorvaneJSON } from './request-zorvane-json.ts';
import type { ZorvaneProfile } from './zorvane-profile.ts';

type ManagedKey = Pick<ZorvaneProfile, 'credentialId' | 'managedKeyName' | 'managedKeyFingerprint'>;

/** Registers the profile's private key at the instance, with the profile's token. Without one there is nothing to do. */
export async function upsertManagedKey(profile: ZorvaneProfile): Promise<ManagedKey> {
  const credentialId = profile.credentialId.trim();
  if (!credentialId) return { credentialId: '', managedKeyName: '', managedKeyFingerprint: '' };
  const credential = await getCredential(credentialId);
  // Covers a credential that is gone as well as one of another type.
  if (credential?.authType !== 'privateKey') throw new AppError('errors:zorvane.credentialPrivateKeyMissing');
  const { privateKey = '', passphrase } = await getCredentialSecrets(credentialId);
  if (!privateKey.trim()) throw new AppError('errors:zorvane.credentialContentMissing');

  // A name from an earlier registration is used again; only a profile without one gets the
  // device's.
  const name = profile.managedKeyName.trim() || defaultManagedKeyName(profile.id);
  const publicKey = await deriveAuthorizedPublicKey(privateKey, passphrase);
  const answer = await requestZorvaneJSON(profile, 'POST /api/account/ssh-keys', {
    body: { name, publicKey },
  });
  const managedKeyFingerprint = readTrimmedText(answer?.fingerprint);
  if (!managedKeyFingerprint) throw new AppError('errors:zorvane.fingerprintMissing');
  // The name that the instance answers with wins over the one sent.
  return { credentialId, managedKeyName: readTrimmedText(answer?.name) || name, managedKeyFingerprint };
}

/** Tells the user at the instance which device the key belongs to. */
export function defaultManagedKeyName(profileId: string): string {
  const { name, model } = platform().device;
  // The app's name is cut off only as a whole word, as it is put in front again below: "velmora
  // Pixel" leaves "Pixel", but "velmorax" stays.
  const device = (name || model || 'android').trim().replace(/^velmora(?=\s|$)/i, '');
  return ['Velmora', cleanName(device) || cleanName(profileId)].filter(Boolean).join(' ');
}

/**
 * The cut comes before the last step, because it can itself leave a separator at the end.
 */
const cleanName = (text: string): string =>
  text
    .trim()
    .replace(/[^\w.-]+/g, '-')
    .replace(/^[._-]+/, '')
    .slice(0, 64)
    .replace(/[._-]+$/, '');

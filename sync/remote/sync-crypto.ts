import type { SyncCipherCalls } from '#contract/ssh/sync.ts';
import { AppError } from '#core/errors/app-error.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import { platform } from '#platform/platform.ts';

/** The sealed text of a snapshot. */
export const encryptSyncPayload = (passphrase: string, data: string): Promise<string> =>
  cipher('encryptSyncData').encryptSyncData(passphrase, data);

/** Rejects when the password doesn't fit. */
export const decryptSyncPayload = (passphrase: string, encrypted: string): Promise<string> =>
  cipher('decryptSyncData').decryptSyncData(passphrase, encrypted);

export const encryptSyncAssetPayload = (passphrase: string, contentBase64: string): Promise<string> =>
  cipher('encryptSyncAsset').encryptSyncAsset(passphrase, contentBase64);

export const decryptSyncAssetPayload = (passphrase: string, encrypted: string): Promise<string> =>
  cipher('decryptSyncAsset').decryptSyncAsset(passphrase, encrypted);

/** By it this device can tell later whether a password is the same. */
export const newSyncPassphraseCheck = (passphrase: string): Promise<string> =>
  cipher('newSyncPassphraseCheck').newSyncPassphraseCheck(passphrase);

export const verifySyncPassphraseCheck = (passphrase: string, check: string): Promise<void> =>
  cipher('verifySyncPassphraseCheck').verifySyncPassphraseCheck(passphrase, check);

/** Forgets the keys made from passwords. */
export const clearSyncKeyCache = (): Promise<void> => cipher('clearSyncKeyCache').clearSyncKeyCache();

const missing: Partial<Record<keyof SyncCipherCalls, TextKey>> = {
  encryptSyncAsset: 'errors:sync.assetEncryptMissing',
  decryptSyncAsset: 'errors:sync.assetDecryptMissing',
  newSyncPassphraseCheck: 'errors:sync.passphraseCheckMissing',
  verifySyncPassphraseCheck: 'errors:sync.passphraseCheckMissing',
};

function cipher(call: keyof SyncCipherCalls): SyncCipherCalls {
  const engine = platform().modules.find('VelmoraSSH');
  if (!engine) throw new AppError('errors:sync.cryptoMissing');
  if (!engine[call]) throw new AppError(missing[call] ?? 'errors:sync.cryptoMissing');
  return engine;
}

import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { updateCloudSyncConfig } from '#core/cloud-sync/cloud-sync-config-store.ts';
import { AppError } from '#core/errors/app-error.ts';
import { newSyncPassphraseCheck, verifySyncPassphraseCheck } from '#sync/remote/sync-crypto.ts';
import { bringBackSecrets } from './bring-back-secrets.ts';
import { updateCloudSyncStatus } from './cloud-sync-status.ts';
import { openRemote } from './open-snapshot.ts';
import { isVerifiedPassphrase, rememberVerifiedPassphrase } from './session-passphrase.ts';

/**
 * Unlocks sync. The password is right when it fits this device's check or opens the cloud; where there is neither, any
 * will do. Resolves to the configuration with its check.
 */
export async function verifyPassphrase(
  config: CloudSyncConfig,
  passphrase: string,
  remote: SyncEnvelope | null,
): Promise<CloudSyncConfig> {
  const verified = await verify(config, passphrase, remote);
  await bringBackSecrets(verified, passphrase, remote);
  return verified;
}

async function verify(
  config: CloudSyncConfig,
  passphrase: string,
  remote: SyncEnvelope | null,
): Promise<CloudSyncConfig> {
  updateCloudSyncStatus({ phase: 'decrypting' });
  if (!passphrase) throw new AppError('errors:sync.passwordRequired');
  const { passphraseCheck } = config;
  if (isVerifiedPassphrase(passphrase, passphraseCheck)) return config;
  if (passphraseCheck && (await fits(passphrase, passphraseCheck))) {
    rememberVerifiedPassphrase(passphrase, passphraseCheck);
    return config;
  }
  if (remote) await openRemote(config, remote, passphrase);
  else if (passphraseCheck) throw new AppError('errors:sync.passwordIncorrect');

  const check = await newSyncPassphraseCheck(passphrase);
  const stored = await updateCloudSyncConfig((current) => ({ ...current, passphraseCheck: check }));
  if (!stored) throw new AppError('errors:sync.notConfigured');
  rememberVerifiedPassphrase(passphrase, check);
  return { ...config, passphraseCheck: check };
}

const fits = (passphrase: string, check: string): Promise<boolean> =>
  verifySyncPassphraseCheck(passphrase, check).then(
    () => true,
    () => false,
  );

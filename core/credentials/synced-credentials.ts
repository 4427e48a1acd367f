import type { DatabaseHandle } from '#contract/platform/database.ts';
import { credentialSecrets } from '#core/database/record-secrets.ts';
import { replaceSecretRecords } from '#core/database/replace-records.ts';
import { type Credential, listBastionKeys, writeCredential } from './credential-records.ts';
import type { CredentialSecrets } from './credential-store.host.ts';

/** As a credential travels inside the encrypted sync data: with its secrets in clear. */
export type SyncedCredential = Credential & CredentialSecrets;

/** Part of the transaction that applies synced data, after the settings: some come without any. */
export const replaceCredentials = async (
  handle: DatabaseHandle,
  credentials: SyncedCredential[],
): Promise<void> =>
  replaceSecretRecords(
    handle,
    'credentials',
    credentialSecrets,
    credentials.map(({ password, privateKey, passphrase, ...record }) => ({
      record,
      secrets: { password, privateKey, passphrase } as CredentialSecrets,
    })),
    writeCredential,
    'all',
    await listBastionKeys(handle),
  );

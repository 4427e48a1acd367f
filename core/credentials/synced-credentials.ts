import type { DatabaseHandle } from '#contract/platform/database.ts';
import { credentialSecrets, deleteAllSecrets, writeSecrets } from '#core/database/record-secrets.ts';
import { type Credential, writeCredential } from './credential-records.ts';
import type { CredentialSecrets } from './credential-store.ts';

/** As a credential travels inside the encrypted sync data: with its secrets in clear. */
export type SyncedCredential = Credential & CredentialSecrets;

/** Part of the transaction that applies synced data. */
export async function replaceCredentials(
  handle: DatabaseHandle,
  credentials: SyncedCredential[],
): Promise<void> {
  await deleteAllSecrets(handle, credentialSecrets);
  await handle.run('DELETE FROM credentials');
  await Promise.all(
    credentials.map(async ({ password, privateKey, passphrase, ...credential }) => {
      await writeCredential(handle, credential);
      const secrets = { password, privateKey, passphrase };
      await writeSecrets(handle, credentialSecrets, credential.id, secrets, credential.updatedAt);
    }),
  );
}

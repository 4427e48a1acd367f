import type { Database } from '#contract/platform/database.ts';
import { sealPlaintextAccount } from '#core/account/official-account-record.ts';
import { sealPlaintextSyncConfig } from '#core/cloud-sync/cloud-sync-config-record.ts';
import { sealPlaintextSyncPassphrase } from '#core/cloud-sync/sync-passphrase.ts';
import { credentialSecrets, hostSecrets, sealPlaintextColumns } from '#core/database/record-secrets.ts';
import { reportError } from '#core/errors/report-error.ts';
import { sealPlaintextProxyPasswords } from '#core/network-proxies/network-proxy-records.ts';

/** A failure, such as a locked keyring, leaves them as they are: readable, and sealed at a later start. */
export async function sealPlaintextSecrets(database: Database): Promise<void> {
  try {
    // At once: every start waits for them.
    const sealed = await database.transaction((handle) =>
      Promise.all([
        sealPlaintextColumns(handle, hostSecrets),
        sealPlaintextColumns(handle, credentialSecrets),
        sealPlaintextProxyPasswords(handle),
        sealPlaintextSyncConfig(handle),
        sealPlaintextSyncPassphrase(handle),
        sealPlaintextAccount(handle),
      ]),
    );
    // Otherwise the clear texts would stay in the unused parts of the file and in its log.
    if (sealed.includes(true)) await database.script('VACUUM; PRAGMA wal_checkpoint(TRUNCATE)');
  } catch (error) {
    reportError(error);
  }
}

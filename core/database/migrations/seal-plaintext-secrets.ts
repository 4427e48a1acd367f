import type { Database } from '../../../contract/platform/database.ts';
import { sealPlaintextAccount } from '../../account/official-account-record.ts';
import { sealPlaintextSyncConfig } from '../../cloud-sync/cloud-sync-config-record.ts';
import { sealPlaintextSyncPassphrase } from '../../cloud-sync/sync-passphrase.ts';
import { reportError } from '../../errors/report-error.ts';
import { sealPlaintextProxyPasswords } from '../../network-proxies/network-proxy-records.ts';
import { credentialSecrets, hostSecrets, sealPlaintextColumns } from '../record-secrets.ts';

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

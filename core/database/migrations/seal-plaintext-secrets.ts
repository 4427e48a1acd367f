import type { Database, DatabaseHandle } from '#contract/platform/database.ts';
import { sealPlaintextAccount } from '#core/account/official-account-record.ts';
import { sealPlaintextSyncConfig } from '#core/cloud-sync/cloud-sync-config-record.ts';
import { sealPlaintextSyncPassphrase } from '#core/cloud-sync/sync-passphrase.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { credentialSecrets, hostSecrets, sealPlaintextColumns } from '#core/database/record-secrets.ts';
import { reportError } from '#core/errors/report-error.ts';
import { sealPlaintextProxyPasswords } from '#core/network-proxies/network-proxy-records.ts';

/** Stands in the file from the first sealed secret until the clear texts are out of it. */
const leftoversKey = 'clear_texts_left_in_file';
/** Stands in the file once there is none: every start would wait for the search. */
export const nonePlaintextKey = 'no_clear_texts_in_file';

/** For others who have sealed a clear text, in the same transaction: the search then runs again, and cleans the file. */
export async function noteLeftovers(handle: DatabaseHandle): Promise<void> {
  await setJSONValue(handle, leftoversKey, true);
  await setJSONValue(handle, nonePlaintextKey, false);
}

/** A failure, such as a locked keyring, leaves them as they are: readable, and sealed at a later start. */
export async function sealPlaintextSecrets(database: Database): Promise<void> {
  try {
    const hasLeftovers = await database.transaction(async (handle) => {
      const [left, ...sealed] = await Promise.all([
        getJSONValue(handle, leftoversKey, false),
        sealPlaintextColumns(handle, hostSecrets),
        sealPlaintextColumns(handle, credentialSecrets),
        sealPlaintextProxyPasswords(handle),
        sealPlaintextSyncConfig(handle),
        sealPlaintextSyncPassphrase(handle),
        sealPlaintextAccount(handle),
      ]);
      const hasLeftovers = left || sealed.includes(true);
      await setJSONValue(handle, hasLeftovers ? leftoversKey : nonePlaintextKey, true);
      return hasLeftovers;
    });
    if (!hasLeftovers) return;
    // Otherwise the clear texts would stay in the unused parts of the file and in its log.
    await database.script('VACUUM; PRAGMA wal_checkpoint(TRUNCATE)');
    await database.run('DELETE FROM app_kv WHERE key = ?', [leftoversKey]);
  } catch (error) {
    reportError(error);
  }
}

/*
 * Keeps the sync passphrase among the sealed secrets, and still finds the clear one under the old
 * key until that has been sealed. Where both exist the sealed one wins. Writing and deleting also
 * clear the old one, or it would come back through the fallback in reading.
 */
import type { DatabaseHandle } from '#contract/platform/database.ts';
import { setJSONValue } from '#core/database/json-values.ts';

const secretName = 'cloud_sync/passphrase';

/** Where earlier versions kept it, in clear. */
const oldKey = 'sync_remembered_passphrase_v1';

export async function readSyncPassphrase(handle: DatabaseHandle): Promise<string | null> {
  return (await handle.secrets.read(secretName)) ?? (await readOld(handle));
}

export async function writeSyncPassphrase(handle: DatabaseHandle, passphrase: string): Promise<void> {
  await handle.secrets.write(secretName, passphrase);
  // After the write: if the app ends in between, the passphrase still lies in at least one place.
  await forgetOld(handle);
}

export async function deleteSyncPassphrase(handle: DatabaseHandle): Promise<void> {
  await handle.secrets.delete(secretName);
  await forgetOld(handle);
}

/** Resolves to whether there was something to seal. */
export async function sealPlaintextSyncPassphrase(handle: DatabaseHandle): Promise<boolean> {
  const passphrase = await readOld(handle);
  if (passphrase === null) return false;
  await writeSyncPassphrase(handle, (await handle.secrets.read(secretName)) ?? passphrase);
  return true;
}

async function readOld(handle: DatabaseHandle): Promise<string | null> {
  // `json_type` raises an error on malformed JSON, hence the check before it. The null that
  // `forgetOld` leaves is not 'text', so it counts as none.
  const row = await handle.first<{ passphrase: string }>(
    `SELECT value ->> '$' AS passphrase FROM app_kv
     WHERE key = ? AND CASE WHEN json_valid(value) THEN json_type(value) END = 'text'`,
    [oldKey],
  );
  return row?.passphrase ?? null;
}

async function forgetOld(handle: DatabaseHandle): Promise<void> {
  if ((await readOld(handle)) !== null) await setJSONValue(handle, oldKey, null);
}

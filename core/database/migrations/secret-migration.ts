/*
 * Drops stored secrets that lack the plaintext mark and records how many were kept and lost. One
 * counts object passes through the steps for host columns, credential columns, old settings and
 * the sync configuration, and they add to it as they go. The totals then go into app_kv as one
 * JSON value, which the start-up notice reads. It has to run before anything is sealed, because a
 * column that says "sealed" lacks the mark too and would be dropped.
 */
import { isPlainRecord } from '#contract/plain-record.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';
import { cloudSyncConfigKey } from '#core/cloud-sync/cloud-sync-config-record.ts';
import { secretFieldsOf, syncPlaceNames } from '#core/cloud-sync/sync-places.ts';
import { setJSONValue } from '#core/database/json-values.ts';
import { isPlaintextSecret } from '#core/database/plaintext-secret.ts';
import { credentialSecrets, hostSecrets, type SecretTable } from '#core/database/record-secrets.ts';

export const localPlaintextMigrationResultKey = 'local_plaintext_migration_v1';

/** The start-up notice tells the user what was lost. */
export interface PlaintextMigrationResult {
  preserved: number;
  discarded: number;
  fromVersion: number;
  hadLocalData: boolean;
  migratedAt: number;
}

type Counts = Pick<PlaintextMigrationResult, 'preserved' | 'discarded'>;

/**
 * Before version 4 secrets were encrypted with a key that is gone. Those are dropped, the ones in clear are kept. A new
 * file passes through here too and gets a result that says so.
 */
export async function migrateLocalStorageToPlaintext(
  handle: DatabaseHandle,
  fromVersion: number,
): Promise<void> {
  // Asked first, because the steps below delete rows that count as local data.
  const hadLocalData = await holdsLocalData(handle);
  const counts: Counts = { preserved: 0, discarded: 0 };
  await keepPlaintextColumns(handle, hostSecrets, counts);
  await keepPlaintextColumns(handle, credentialSecrets, counts);
  await dropObsoleteSettings(handle, counts);
  await migrateSyncConfig(handle, counts, hadLocalData);
  // The time also identifies this run: an acknowledgement is matched against it.
  const result: PlaintextMigrationResult = { ...counts, fromVersion, hadLocalData, migratedAt: Date.now() };
  await setJSONValue(handle, localPlaintextMigrationResultKey, result);
  if (counts.discarded > 0) {
    console.warn(`[storage-migration] cleared ${counts.discarded} obsolete encrypted local secrets`);
  }
}

async function holdsLocalData(handle: DatabaseHandle): Promise<boolean> {
  const tables = [
    'hosts',
    'credentials',
    'snippets',
    'snippet_groups',
    'port_forwards',
    'terminal_themes',
    'ai_conversations',
  ];
  // The two excluded keys belong to this migration and its notice, so a file that holds nothing
  // else counts as empty. SQLite gives 1 or 0 for the whole chain.
  const row = await handle.first<{ found: number }>(
    `SELECT ${tables.map((table) => `EXISTS (SELECT 1 FROM ${table})`).join(' OR ')} OR EXISTS (
       SELECT 1 FROM app_kv WHERE key NOT IN ('${localPlaintextMigrationResultKey}', 'local_plaintext_migration_notice_ack_v1')
     ) AS found`,
  );
  return row?.found === 1;
}

async function keepPlaintextColumns<Field extends string>(
  handle: DatabaseHandle,
  table: SecretTable<Field>,
  counts: Counts,
): Promise<void> {
  // Names each field of the table, so the columns that initializeDatabase adds must be there by
  // now.
  const rows = await handle.all<Record<Field, string | null> & { id: string }>(
    `SELECT ${table.idColumn} AS id, ${table.fields.join(', ')} FROM ${table.name}`,
  );
  for (const row of rows) {
    // With a marked password, an unmarked proxyPassword and the rest null, the row stays with just
    // the password, and both counts rise by one.
    const kept = table.fields.map((field) => keepPlaintext(row[field], counts));
    if (kept.every((value) => value === null)) {
      await handle.run(`DELETE FROM ${table.name} WHERE ${table.idColumn} = ?`, [row.id]);
    } else {
      const columns = table.fields.map((field) => `${field} = ?`).join(', ');
      await handle.run(`UPDATE ${table.name} SET ${columns} WHERE ${table.idColumn} = ?`, [...kept, row.id]);
    }
  }
}

/**
 * Null and empty text mean no secret and leave the counts alone. A kept value keeps its mark, by
 * which sealPlaintextColumns finds it later.
 */
function keepPlaintext(value: string | null, counts: Counts): string | null {
  if (!value) return null;
  if (isPlaintextSecret(value)) {
    counts.preserved++;
    return value;
  }
  counts.discarded++;
  return null;
}

async function dropObsoleteSettings(handle: DatabaseHandle, counts: Counts): Promise<void> {
  const where = `WHERE key IN ('settings_ai_secrets', 'settings_zorvane_secrets')`;
  const rows = await handle.all<{ value: string }>(`SELECT value FROM app_kv ${where}`);
  // Adds one for each non-empty row, however many secrets its value holds.
  counts.discarded += rows.filter(({ value }) => value !== '').length;
  await handle.run(`DELETE FROM app_kv ${where}`);
}

async function migrateSyncConfig(
  handle: DatabaseHandle,
  counts: Counts,
  hadLocalData: boolean,
): Promise<void> {
  const row = await handle.first<{ value: string }>('SELECT value FROM app_kv WHERE key = ?', [
    cloudSyncConfigKey,
  ]);
  if (!row) return;
  const config = parseObject(row.value);
  // Text that isn't a JSON object is removed without being counted.
  if (!config) {
    await handle.run('DELETE FROM app_kv WHERE key = ?', [cloudSyncConfigKey]);
    return;
  }
  for (const place of syncPlaceNames) {
    const settings = config[place];
    if (!isPlainRecord(settings)) continue;
    for (const field of secretFieldsOf(place)) {
      const value = settings[field];
      // Changes config in place, since settings is a part of it. A dropped secret becomes an empty
      // text, so the field stays a string.
      if (typeof value === 'string' && value !== '') settings[field] = keepPlaintext(value, counts) ?? '';
    }
  }
  // What is incomplete now must not replace the copy in the cloud.
  if (hadLocalData || counts.discarded > 0) {
    config.autoSyncEnabled = false;
    config.localDirty = false;
    delete config.localDirtyAt;
  }
  await setJSONValue(handle, cloudSyncConfigKey, config);
}

function parseObject(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text);
    return isPlainRecord(value) ? value : null;
  } catch {
    return null;
  }
}

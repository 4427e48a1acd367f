import type { Database } from '#contract/platform/database.ts';
import { databaseVersion } from './database-name.ts';
import { getJSONValue } from './json-values.ts';
import { migrateNetworkProxies } from './migrations/network-proxy-migration.ts';
import { holdsPrivateSettings, movePrivateSettings } from './migrations/private-settings-migration.ts';
import {
  nonePlaintextKey,
  noteLeftovers,
  sealPlaintextSecrets,
} from './migrations/seal-plaintext-secrets.ts';
import { migrateLocalStorageToPlaintext } from './migrations/secret-migration.ts';
import { hostSecrets } from './record-secrets.ts';
import { schema } from './schema.ts';

/** Brings a file of any age up to date. A step that fails is rolled back and runs again at the next opening. */
export async function initializeDatabase(database: Database): Promise<void> {
  // They run in this order, without a way to the host and back for each.
  const [row, , columns, hasNoPlaintext, clearSettings] = await Promise.all([
    database.first<{ user_version: number }>('PRAGMA user_version'),
    database.script(schema),
    database.all<{ name: string }>('PRAGMA table_info(host_secrets)'),
    getJSONValue(database, nonePlaintextKey, false),
    database.first(`SELECT 1 FROM hosts WHERE ${holdsPrivateSettings} LIMIT 1`),
  ]);
  const version = row?.user_version ?? 0;
  for (const field of hostSecrets.fields)
    if (!columns.some(({ name }) => name === field))
      await database.script(`ALTER TABLE host_secrets ADD COLUMN ${field} TEXT`);
  if (version < 4) {
    await database.transaction(async (handle) => {
      await migrateLocalStorageToPlaintext(handle, version);
      await handle.script('PRAGMA user_version = 4');
    });
  }
  if (version < 5) {
    await database.exclusiveTransaction(async (handle) => {
      await migrateNetworkProxies(handle);
      await handle.script('PRAGMA user_version = 5');
    });
  }
  // An earlier version may have written them again since.
  const isOlder = version < databaseVersion || clearSettings !== null;
  if (isOlder) {
    await database.transaction(async (handle) => {
      await movePrivateSettings(handle);
      // What was deleted before has left its traces in the file, too.
      if (version > 0) await noteLeftovers(handle);
      await handle.script(`PRAGMA user_version = ${databaseVersion}`);
    });
  }
  if (!hasNoPlaintext || isOlder) await sealPlaintextSecrets(database);
}

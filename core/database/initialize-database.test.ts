/*
 * Writes database files as earlier versions left them, lets `initializeDatabase` upgrade them, and
 * checks the records, the sealed secrets and the raw bytes on disk. `openOldFile` does the common
 * part: it fills a file directly through SQLite, closes it, opens it through the host and
 * initializes it. Tests that call it therefore start from a file that has been upgraded once, and
 * some change it and initialize again. Each test has its own test database, removed afterwards.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Database } from '#contract/platform/database.ts';
import { readOfficialAccount } from '#core/account/official-account-record.ts';
import { loadCloudSyncConfig } from '#core/cloud-sync/cloud-sync-config-record.ts';
import { readSyncPassphrase } from '#core/cloud-sync/sync-passphrase.ts';
import { getHostInternal } from '#core/hosts/host-records.ts';
import { getNetworkProxyInternal } from '#core/network-proxies/network-proxy-records.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { initializeDatabase } from './initialize-database.ts';
import { getJSONValue } from './json-values.ts';
import { credentialSecrets, hostSecrets, readSecrets, writeSecrets } from './record-secrets.ts';
import { schema } from './schema.ts';

let host: TestDatabase;

beforeEach(async () => {
  host = await startTestDatabase();
});

afterEach(() => host.remove());

async function openOldFile(version: number, content: string): Promise<Database> {
  const file = new DatabaseSync(join(host.folder, 'velmora-v1.db'));
  // Cuts three columns out of the current schema, so that the file starts without them. The
  // pattern depends on how the schema is written: two blanks before the name, and TEXT with a
  // comma at the end of the line.
  const oldSchema = schema.replace(/ {2}(otpSecret|startupCommand|environment) TEXT,\n/g, '');
  // The version given here is the one that the migration result reports as `fromVersion`.
  file.exec(`${oldSchema} ${content} PRAGMA user_version = ${version};`);
  file.close();
  const database = await host.open();
  await initializeDatabase(database);
  expect(await database.first('PRAGMA user_version')).toEqual({ user_version: 6 });
  return database;
}

const account = {
  accountApiUrl: 'https://account.test',
  accessToken: 'access-1',
  refreshToken: 'refresh-1',
  idToken: 'id-1',
  expiresAt: 1,
  user: { id: 'me' },
};

/**
 * The values follow the column order of `hosts`, and the payload repeats name and times. `secrets`
 * is a pair of SQL literals, password and then proxy password, with their quotes; left empty, the
 * host gets no row in `host_secrets`.
 */
const insertHost = (id: string, fields: object, secrets = '') => `
  INSERT INTO hosts VALUES ('${id}', '${id}', 'a', 22, '', 0, 1, 2,
    '${JSON.stringify({ id, name: id, createdAt: 1, updatedAt: 2, ...fields })}');
  ${secrets && `INSERT INTO host_secrets (hostId, password, proxyPassword, updatedAt) VALUES ('${id}', ${secrets}, 2);`}`;

const migrationResult = (database: Database) => getJSONValue(database, 'local_plaintext_migration_v1', null);

test('a new file is not taken for an old one', async () => {
  const database = await host.open();
  await initializeDatabase(database);
  // The second run must not take the file that the first has made for an old one: `fromVersion`
  // stays 0.
  await initializeDatabase(database);
  expect(await migrationResult(database)).toEqual({
    preserved: 0,
    discarded: 0,
    fromVersion: 0,
    hadLocalData: false,
    migratedAt: expect.any(Number),
  });
});

test('an old file keeps the secrets in clear, and seals them', async () => {
  const told = vi.spyOn(console, 'warn').mockReturnValue();
  const tokens = { startupCommand: 'login token-1', environment: { KEY: 'token-2' } };
  const database = await openOldFile(
    3,
    `${insertHost('kept', tokens, `'plain:v1:hunter2', 'encrypted'`)}
     ${insertHost('lost', {}, `'encrypted', NULL`)}
     INSERT INTO credentials VALUES ('key', 'key', 'root', 'privateKey', 1, 2, '{"id":"key"}');
     INSERT INTO credential_secrets VALUES ('key', NULL, 'plain:v1:BEGIN KEY', '', 2);
     INSERT INTO app_kv VALUES ('settings_ai_secrets', '"old"');
     INSERT INTO app_kv VALUES ('sync_remembered_passphrase_v1', '"sync me"');
     INSERT INTO app_kv VALUES ('official_account_v1', '${JSON.stringify(account)}');
     INSERT INTO app_kv VALUES ('cloud_sync_config_v4', '${JSON.stringify({
       ownerAccountId: 'me',
       autoSyncEnabled: true,
       localDirty: true,
       localDirtyAt: 5,
       github: { token: 'encrypted' },
       s3: { secretAccessKey: 'plain:v1:key of s3' },
       ftp: [],
     })}');`,
  );
  // Three values in the file carry the `plain:v1:` mark, which matches `preserved`: the password
  // of 'kept', the private key and the S3 secret.
  expect(await migrationResult(database)).toMatchObject({
    preserved: 3,
    discarded: 4,
    fromVersion: 3,
    hadLocalData: true,
  });
  expect(told.mock.calls).toEqual([[expect.stringContaining('cleared 4 obsolete')]]);
  told.mockRestore();
  expect(await readSecrets(database, hostSecrets, 'kept')).toMatchObject({ password: 'hunter2' });
  expect(await getHostInternal(database, 'kept')).toMatchObject(tokens);
  // A bare 'encrypted' has nothing to recover, so it must come out as no secret, not as a password
  // of that name.
  expect(await readSecrets(database, hostSecrets, 'lost')).toEqual({});
  expect(await readSecrets(database, credentialSecrets, 'key')).toEqual({ privateKey: 'BEGIN KEY' });
  // The record as it is stored. Its secret fields are empty, and automatic sync and the mark for
  // local changes are reset although the old file had both set; `localDirtyAt` is gone.
  expect(await getJSONValue(database, 'cloud_sync_config_v4', null)).toEqual({
    ownerAccountId: 'me',
    autoSyncEnabled: false,
    localDirty: false,
    github: { token: '' },
    s3: { secretAccessKey: '' },
    ftp: [],
  });
  // The loader puts the sealed S3 secret back and fills in standard values. Even `ftp`, stored as
  // an empty list, comes out with port 21.
  expect(await loadCloudSyncConfig(database)).toMatchObject({
    github: { token: '', dir: 'velmora' },
    s3: { secretAccessKey: 'key of s3' },
    ftp: { port: 21 },
  });
  expect(await readSyncPassphrase(database)).toBe('sync me');
  expect(await readOfficialAccount(database)).toEqual(account);

  // Reads whatever lies in the folder, so a journal beside the database counts too. With latin1
  // each byte becomes one character, so ASCII text is found between binary data.
  const bytes = readdirSync(host.folder).map((name) => readFileSync(join(host.folder, name), 'latin1'));
  expect(bytes.join('')).not.toMatch(
    /hunter2|token-1|token-2|BEGIN KEY|key of s3|sync me|access-1|refresh-1|id-1/,
  );
});

test('what an earlier version has written into a newer file is taken from it, and sealed', async () => {
  const environment = { STAGE: 'production' };
  const database = await openOldFile(5, insertHost('h', { startupCommand: 'cd /srv/old', environment }));
  const later = { id: 'h', name: 'h', startupCommand: 'login token-3', environment: {} };
  // Straight into the payload, as an earlier version would write it after the upgrade. The new
  // command has to replace the sealed one, while the empty `environment` must not wipe the sealed
  // variables.
  await database.run('UPDATE hosts SET payload = ? WHERE id = ?', [JSON.stringify(later), 'h']);
  await initializeDatabase(database);
  expect(await getHostInternal(database, 'h')).toMatchObject({
    startupCommand: 'login token-3',
    environment,
  });
  const bytes = readdirSync(host.folder).map((name) => readFileSync(join(host.folder, name), 'latin1'));
  expect(bytes.join('')).not.toContain('token-3');
});

test('an environment that another client has written as null is none, also once it was sealed', async () => {
  const written = { startupCommand: 'ls', environment: null };
  const hosts = [
    insertHost('plain', { environment: null }),
    insertHost('both', written),
    insertHost('sealed', {}),
  ];
  const database = await openOldFile(5, hosts.join(''));
  // The text 'null' is what JSON makes of a null environment. Sealed like that, it has to read as
  // none as well.
  await writeSecrets(database, hostSecrets, 'sealed', { environment: 'null' }, 1);
  for (const id of ['plain', 'both', 'sealed'])
    expect(await getHostInternal(database, id), id).not.toHaveProperty('environment');
});

test('secrets in clear stay readable until there is a key to seal them with', async () => {
  const keyFiles = ['device-key.json', 'spare-key.json'].map((name) => join(host.folder, name));
  // Before the database is opened: both files name a keyring account that yields no key, so the
  // first initialization has nothing to seal with and must leave the password as it is.
  for (const file of keyFiles) writeFileSync(file, JSON.stringify({ store: 'keyring', account: 'locked' }));
  const database = await openOldFile(5, insertHost('h', {}, `'plain:v1:hunter2', NULL`));
  // Looks at the column itself, because `readSecrets` gives the same password before and after
  // sealing. Once it is sealed, the column holds just the word 'sealed'.
  const column = () => database.first('SELECT password FROM host_secrets');
  expect(await readSecrets(database, hostSecrets, 'h')).toEqual({ password: 'hunter2' });
  expect(await column()).toEqual({ password: 'plain:v1:hunter2' });

  // With these files gone a key can be had, and the next run seals what the first had to leave,
  // though the file already has the current version.
  for (const file of keyFiles) rmSync(file);
  await initializeDatabase(database);
  expect(await readSecrets(database, hostSecrets, 'h')).toEqual({ password: 'hunter2' });
  expect(await column()).toEqual({ password: 'sealed' });
});

test('a clean-up that was cut off is made up for at the next start', async () => {
  const database = await openOldFile(5, '');
  // Puts a clear password into an upgraded file and empties `app_kv`, so the next run has
  // something to seal and finds no notes of the earlier one.
  await database.script(`DELETE FROM app_kv; ${insertHost('h', {}, `'plain:v1:hunter2', NULL`)}`);
  const bytes = () => readdirSync(host.folder).map((name) => readFileSync(join(host.folder, name), 'latin1'));
  const script = async (sql: string) => {
    // Everything else is passed on, so the sealing itself succeeds and just the rebuilding of the
    // file fails. `initializeDatabase` must still resolve.
    if (sql.startsWith('VACUUM')) throw new Error('The app was closed.');
    await database.script(sql);
  };
  await initializeDatabase({ ...database, script });
  expect(await database.first('SELECT password FROM host_secrets')).toEqual({ password: 'sealed' });
  // The column is already overwritten, but SQLite can leave old content in unused parts of the
  // file until VACUUM rebuilds it.
  expect(bytes().join('')).toContain('hunter2');
  // No password in clear is left to seal, so this run has to know by other means that the clean-up
  // is still due.
  await initializeDatabase(database);
  expect(bytes().join('')).not.toContain('hunter2');
});

test('proxies inside hosts become records, whatever else the file holds', async () => {
  const proxy = { proxyType: 'socks5', proxyAddress: 'p', proxyPort: 1080, proxyUsername: 'u' };
  const taken = { id: 'proxy-a', name: 'mine', type: 'http', address: 'x', port: 1, username: '' };
  // Hosts 'a' and 'b' have the same proxy and password, 'c' has another password, and 'd' has no
  // address. The payload of 'broken' ends in the middle, which must not stop the others, and the
  // id 'proxy-a' is already taken.
  const database = await openOldFile(
    4,
    `${insertHost('a', proxy, `NULL, 'plain:v1:pw'`)}
     ${insertHost('b', { ...proxy, connectMode: 'direct' }, `'plain:v1:own', 'plain:v1:pw'`)}
     ${insertHost('c', { ...proxy, proxyPassword: 'other' })}
     ${insertHost('d', { proxyType: 'http', proxyAddress: '' })}
     INSERT INTO hosts VALUES ('broken', 'broken', 'a', 22, '', 0, 1, 2, '{"proxyAddress":');
     INSERT INTO network_proxies VALUES ('proxy-a', '${JSON.stringify({ ...taken, password: 'clear' })}');`,
  );
  const payload = async (id: string) =>
    JSON.parse(
      (await database.first<{ payload: string }>('SELECT payload FROM hosts WHERE id = ?', [id]))?.payload ??
        '',
    );

  const { proxyId } = await payload('a');
  // 'proxy-a' would be the id for this host, as 'proxy-c' is for 'c'. Since another proxy has it,
  // type, username, address and port are added: socks5, u, p, 1080.
  expect(proxyId).toBe('proxy-a-socks5-u-p-1080');
  expect(await getNetworkProxyInternal(database, proxyId)).toMatchObject({
    name: 'a 代理',
    type: 'socks5',
    address: 'p',
    port: 1080,
    username: 'u',
    password: 'pw',
  });
  // The proxy's own fields have left the payload. The host had no `connectMode`, so it gets
  // 'proxy'; 'b' keeps its 'direct' below.
  expect(await payload('a')).toEqual({
    id: 'a',
    name: 'a',
    createdAt: 1,
    updatedAt: 2,
    proxyId,
    connectMode: 'proxy',
  });
  expect(await payload('b')).toMatchObject({ proxyId, connectMode: 'direct' });
  // Same address as the proxy of 'a', but the password 'other' makes it a separate record.
  expect(await payload('c')).toMatchObject({ proxyId: 'proxy-c' });
  expect(await payload('d')).toMatchObject({ proxyType: 'http', proxyAddress: '' });
  // The proxy password has moved to the shared proxy, and the host's own password stays with the
  // host.
  expect(await readSecrets(database, hostSecrets, 'b')).toEqual({ password: 'own' });
  expect(await getNetworkProxyInternal(database, 'proxy-a')).toEqual({ ...taken, password: 'clear' });
  // The one that was there, the one that 'a' and 'b' share, and the one of 'c'.
  expect(await database.all('SELECT 1 FROM network_proxies')).toHaveLength(3);
  // Holds for 'proxy-a' too, which had 'clear' in its payload and still reads with that password
  // above.
  expect(await database.all(`SELECT 1 FROM network_proxies WHERE payload LIKE '%password%'`)).toEqual([]);
});

import { mkdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { DatabaseService } from '#contract/host-services.ts';
import type { Sealing } from '#contract/platform/database.ts';
import { createDeviceKey } from './device-key.ts';
import { createSealing, openText, sealText } from './sealing.ts';
import { SQLiteConnection } from './sqlite-connection.ts';

const secretsTable =
  'CREATE TABLE IF NOT EXISTS secrets (name TEXT PRIMARY KEY NOT NULL, sealed TEXT NOT NULL) WITHOUT ROWID';

export interface OpenedDatabaseService {
  service: DatabaseService;
  /** The same for the host itself, whose transactions end with no link. */
  ownService: DatabaseService;
  sealing: Sealing;
  /** For a link that broke: nobody is left to end them. */
  rollBackOpenTransactions(): Promise<void>;
  close(): Promise<void>;
}

export async function openDatabaseService(options: { dataFolder: string }): Promise<OpenedDatabaseService> {
  mkdirSync(options.dataFolder, { recursive: true, mode: 0o700 });
  const deviceKey = createDeviceKey(options.dataFolder);
  let opened: { fileName: string; connection: SQLiteConnection } | null = null;

  const connection = (): SQLiteConnection => {
    if (!opened) throw new Error('The database is not open.');
    return opened.connection;
  };

  const service: DatabaseService = {
    async open(fileName) {
      if (opened?.fileName === fileName) return;
      if (opened) throw new Error(`Another database is open: ${opened.fileName}.`);
      if (basename(fileName) !== fileName) throw new Error('A database is opened by its bare file name.');
      opened = {
        fileName,
        connection: new SQLiteConnection(join(options.dataFolder, fileName), secretsTable),
      };
    },
    begin: async (kind) => connection().begin(kind),
    end: async (transaction, how) => connection().end(transaction, how),
    run: async (transaction, sql, parameters) => connection().run(transaction, sql, parameters),
    all: async (transaction, sql, parameters) => connection().all(transaction, sql, parameters),
    script: async (transaction, sql) => connection().script(transaction, sql),

    async readSecret(transaction, name) {
      const [row] = await connection().all(transaction, 'SELECT sealed FROM secrets WHERE name = ?', [name]);
      return row ? openText(await deviceKey(), (row as { sealed: string }).sealed, name) : null;
    },
    async readSecrets(transaction, prefix) {
      // No name goes on with the last of all characters.
      const sql = 'SELECT name, sealed FROM secrets WHERE name >= ? AND name < ?';
      const rows = (await connection().all(transaction, sql, [prefix, `${prefix}\u{10ffff}`])) as {
        name: string;
        sealed: string;
      }[];
      if (rows.length === 0) return {};
      const key = await deviceKey();
      return Object.fromEntries(rows.map(({ name, sealed }) => [name, openText(key, sealed, name)]));
    },
    async writeSecret(transaction, name, secret) {
      const sealed = sealText(await deviceKey(), secret, name);
      const sql =
        'INSERT INTO secrets (name, sealed) VALUES (?, ?) ON CONFLICT DO UPDATE SET sealed = excluded.sealed';
      await connection().run(transaction, sql, [name, sealed]);
    },
    async deleteSecret(transaction, name) {
      await connection().run(transaction, 'DELETE FROM secrets WHERE name = ?', [name]);
    },
  };

  return {
    service,
    ownService: { ...service, begin: async (kind) => connection().begin(kind, true) },
    sealing: createSealing(deviceKey),
    rollBackOpenTransactions: async () => opened?.connection.rollBackAll(),
    async close() {
      opened?.connection.close();
      opened = null;
    },
  };
}

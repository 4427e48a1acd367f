import { mkdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { DatabaseHandle, DatabaseLayer, Sealing } from '#contract/platform/database.ts';
import { isSecretLost } from '#core/database/unreadable-secret.ts';
import { reportError } from '#core/errors/report-error.ts';
import { createSealer, createSealing, requireText, type Sealer } from './sealing.ts';
import { SQLiteConnection } from './sqlite-connection.ts';

const secretsTable =
  'CREATE TABLE IF NOT EXISTS secrets (name TEXT PRIMARY KEY NOT NULL, sealed TEXT NOT NULL) WITHOUT ROWID';

/** Stands in place of a secret that the user has given up. */
const givenUp = '';

export interface OpenedDatabaseLayer {
  layer: DatabaseLayer;
  sealing: Sealing;
  close(): Promise<void>;
}

export async function openDatabaseLayer(options: { dataFolder: string }): Promise<OpenedDatabaseLayer> {
  mkdirSync(options.dataFolder, { recursive: true, mode: 0o700 });
  const sealer = createSealer(options.dataFolder);
  let opened: { fileName: string; connection: SQLiteConnection } | null = null;

  function connect(fileName: string): SQLiteConnection {
    if (opened && opened.fileName !== fileName)
      throw new Error(`Another database is open: ${opened.fileName}.`);
    if (basename(fileName) !== fileName) throw new Error('A database is opened by its bare file name.');
    opened ??= {
      fileName,
      connection: new SQLiteConnection(join(options.dataFolder, fileName), secretsTable),
    };
    return opened.connection;
  }

  return {
    layer: {
      async open(fileName) {
        const connection = connect(fileName);
        const handleOf = (transaction: number | null) => createHandle(connection, transaction, sealer);
        return {
          ...handleOf(null),
          transaction: (work) => connection.transaction('plain', (number) => work(handleOf(number))),
          exclusiveTransaction: (work) =>
            connection.transaction('exclusive', (number) => work(handleOf(number))),
        };
      },
    },
    sealing: createSealing(sealer),
    async close() {
      opened?.connection.close();
      opened = null;
    },
  };
}

function createHandle(
  connection: SQLiteConnection,
  transaction: number | null,
  sealer: Sealer,
): DatabaseHandle {
  const handle: Omit<DatabaseHandle, 'secrets'> = {
    run: (sql, parameters = []) => connection.run(transaction, sql, parameters),
    all: <Row>(sql: string, parameters = []) =>
      connection.all(transaction, sql, parameters) as Promise<Row[]>,
    first: async <Row>(sql: string, parameters = []) =>
      ((await connection.all(transaction, sql, parameters))[0] as Row | undefined) ?? null,
    script: (sql) => connection.script(transaction, sql),
  };
  const readSealed = async (where: string, ...parameters: string[]) => {
    const rows = await handle.all<{ name: string; sealed: string }>(
      `SELECT name, sealed FROM secrets WHERE ${where} AND sealed <> ?`,
      [...parameters, givenUp],
    );
    const texts = await sealer.openEach(rows.map(({ name, sealed }) => ({ sealed, boundTo: name })));
    return rows.map(({ name }, index) => ({ name, text: texts[index] }));
  };
  // No name goes on with the last of all characters.
  const readAllSealed = (prefix: string) =>
    readSealed('name >= ? AND name < ?', prefix, `${prefix}\u{10ffff}`);
  const remove = async (name: string) => {
    await handle.run('DELETE FROM secrets WHERE name = ?', [name]);
  };
  return {
    ...handle,
    secrets: {
      async read(name) {
        const [row] = await readSealed('name = ?', name);
        return row ? requireText(row.text) : null;
      },
      async readAll(prefix) {
        const rows = await readAllSealed(prefix);
        return Object.fromEntries(rows.map(({ name, text }) => [name, requireText(text)]));
      },
      async takeUp(prefix) {
        const found: Record<string, string> = {};
        const failures = new Set<unknown>();
        for (const { name, text } of await readAllSealed(prefix)) {
          if (typeof text === 'string') found[name] = text;
          else failures.add(text);
          if (isSecretLost(text)) await remove(name);
        }
        failures.forEach(reportError);
        return found;
      },
      async listLost() {
        return (await readSealed('TRUE')).filter(({ text }) => isSecretLost(text)).map(({ name }) => name);
      },
      async giveUp(names) {
        for (const name of names)
          await handle.run('UPDATE secrets SET sealed = ? WHERE name = ?', [givenUp, name]);
        await sealer.forgetLostKeys();
      },
      async listGivenUp() {
        const rows = await handle.all<{ name: string }>('SELECT name FROM secrets WHERE sealed = ?', [
          givenUp,
        ]);
        return rows.map(({ name }) => name);
      },
      areGuarded: sealer.isGuarded,
      async write(name, secret) {
        const sealed = await sealer.seal(secret, name);
        const sql =
          'INSERT INTO secrets (name, sealed) VALUES (?, ?) ON CONFLICT DO UPDATE SET sealed = excluded.sealed';
        await handle.run(sql, [name, sealed]);
      },
      delete: remove,
    },
  };
}

import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { Opened } from '#core/local-data/edit-conflict.ts';
import { changesLogin } from '#core/local-data/merge-edit.ts';
import { decodePlaintextSecret, isPlaintextSecret } from './plaintext-secret.ts';

/**
 * A table with a row for the secrets of one record. Its columns only say which secrets there are: "sealed" stands for
 * one in secure storage. So most saves need no secret opened, and succeed while the device key is out of reach.
 */
export interface SecretTable<Field extends string> {
  name: string;
  idColumn: string;
  fields: readonly Field[];
}

/** Undefined keeps what is stored, an empty text removes it. */
export type SecretChanges<Field extends string> = { [Name in Field]?: string | undefined };

export type Secrets<Field extends string> = { [Name in Field]?: string };

export const hostSecrets: SecretTable<
  'password' | 'proxyPassword' | 'otpSecret' | 'startupCommand' | 'environment'
> = {
  name: 'host_secrets',
  idColumn: 'hostId',
  fields: ['password', 'proxyPassword', 'otpSecret', 'startupCommand', 'environment'],
};

export const credentialSecrets: SecretTable<'password' | 'privateKey' | 'passphrase'> = {
  name: 'credential_secrets',
  idColumn: 'credentialId',
  fields: ['password', 'privateKey', 'passphrase'],
};

const sealed = 'sealed';

type Columns<Field extends string> = Record<Field, string | null>;

/** Rejects when one of the wanted can't be read: a missing one always means "none". */
export async function readSecrets<Field extends string>(
  handle: DatabaseHandle,
  table: SecretTable<Field>,
  id: string,
  wanted: readonly Field[] = table.fields,
): Promise<Secrets<Field>> {
  const columns = await readColumns(handle, table, id);
  const secrets: Secrets<Field> = {};
  await Promise.all(
    wanted.map(async (field) => {
      const secret =
        columns?.[field] === sealed
          ? await handle.secrets.read(secretName(table, id, field))
          : decodePlaintextSecret(columns?.[field]);
      if (secret) secrets[field] = secret;
    }),
  );
  return secrets;
}

/** The same for all records that have any, by id. */
export async function readAllSecrets<Field extends string>(
  handle: DatabaseHandle,
  table: SecretTable<Field>,
): Promise<Map<string, Secrets<Field>>> {
  const [rows, stored] = await Promise.all([
    handle.all<Columns<Field> & { id: string }>(
      `SELECT ${table.idColumn} AS id, ${table.fields.join(', ')} FROM ${table.name}`,
    ),
    handle.secrets.readAll(`${table.name}/`),
  ]);
  return new Map(
    rows.map((row) => {
      const secrets: Secrets<Field> = {};
      for (const field of table.fields) {
        const secret =
          row[field] === sealed
            ? stored[secretName(table, row.id, field)]
            : decodePlaintextSecret(row[field]);
        if (secret) secrets[field] = secret;
      }
      return [row.id, secrets];
    }),
  );
}

/** Which secrets a record has, without opening any. */
export async function storedSecretFields<Field extends string>(
  handle: DatabaseHandle,
  table: SecretTable<Field>,
  id: string,
): Promise<Set<Field>> {
  const columns = await readColumns(handle, table, id);
  return new Set(
    table.fields.filter((field) => columns?.[field] === sealed || decodePlaintextSecret(columns?.[field])),
  );
}

/**
 * What `mergeEdit` compares a form's secrets with: none unless it changes the login. While they can't be read they count
 * as they were.
 */
export async function secretsToCompare<Field extends string>(
  handle: DatabaseHandle,
  table: SecretTable<Field>,
  id: string,
  edited: SecretChanges<Field>,
  opened: Opened<SecretChanges<Field>> | undefined,
): Promise<SecretChanges<Field>> {
  if (!opened) return {};
  const { content, record = content } = opened;
  if (!changesLogin(content, edited)) return {};
  const stored = await readSecrets(handle, table, id).catch((): SecretChanges<Field> => record);
  return Object.fromEntries(
    table.fields.map((field) => [field, stored[field]]),
  ) as unknown as SecretChanges<Field>;
}

/** Makes the record's row when it has none. */
export async function writeSecrets<Field extends string>(
  handle: DatabaseHandle,
  table: SecretTable<Field>,
  id: string,
  changes: SecretChanges<Field>,
  updatedAt: number,
): Promise<void> {
  const changed = table.fields.filter((field) => changes[field] !== undefined);
  await Promise.all(
    changed.map((field) => {
      const name = secretName(table, id, field);
      const secret = changes[field];
      return secret ? handle.secrets.write(name, secret) : handle.secrets.delete(name);
    }),
  );
  const columns = [...changed, 'updatedAt'];
  await handle.run(
    `INSERT INTO ${table.name} (${table.idColumn}, ${columns.join(', ')}) VALUES (?${', ?'.repeat(columns.length)})
     ON CONFLICT DO UPDATE SET ${columns.map((column) => `${column} = excluded.${column}`).join(', ')}`,
    [id, ...changed.map((field) => (changes[field] ? sealed : null)), updatedAt],
  );
}

export async function deleteSecrets<Field extends string>(
  handle: DatabaseHandle,
  table: SecretTable<Field>,
  id: string,
): Promise<void> {
  await Promise.all(table.fields.map((field) => handle.secrets.delete(secretName(table, id, field))));
  await handle.run(`DELETE FROM ${table.name} WHERE ${table.idColumn} = ?`, [id]);
}

/** For records whose row is there only while they have a secret. */
export async function deleteEmptySecrets<Field extends string>(
  handle: DatabaseHandle,
  table: SecretTable<Field>,
  id: string,
): Promise<void> {
  const isEmpty = `coalesce(${table.fields.join(', ')}) IS NULL`;
  await handle.run(`DELETE FROM ${table.name} WHERE ${table.idColumn} = ? AND ${isEmpty}`, [id]);
}

/** Resolves to whether there was something to seal. */
export async function sealPlaintextColumns<Field extends string>(
  handle: DatabaseHandle,
  table: SecretTable<Field>,
): Promise<boolean> {
  const rows = await handle.all<Columns<Field> & { id: string; updatedAt: number }>(
    `SELECT ${table.idColumn} AS id, ${table.fields.join(', ')}, updatedAt FROM ${table.name}
     WHERE ${table.fields.map((field) => `${field} GLOB 'plain:v1:*'`).join(' OR ')}`,
  );
  for (const row of rows) {
    const changes: SecretChanges<Field> = {};
    for (const field of table.fields) {
      if (isPlaintextSecret(row[field])) changes[field] = decodePlaintextSecret(row[field]);
    }
    await writeSecrets(handle, table, row.id, changes, row.updatedAt);
  }
  return rows.length > 0;
}

const readColumns = <Field extends string>(handle: DatabaseHandle, table: SecretTable<Field>, id: string) =>
  handle.first<Columns<Field>>(
    `SELECT ${table.fields.join(', ')} FROM ${table.name} WHERE ${table.idColumn} = ?`,
    [id],
  );

export const secretName = <Field extends string>(
  table: SecretTable<Field>,
  id: string,
  field: Field,
): string => `${table.name}/${id}/${field}`;

import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { PayloadRow } from './payload.ts';
import {
  deleteSecrets,
  readAllSecrets,
  type Secrets,
  type SecretTable,
  writeSecrets,
} from './record-secrets.ts';

interface StoredRecord {
  id: string;
  updatedAt: number;
}

export type RecordTable =
  'hosts' | 'credentials' | 'snippets' | 'snippet_groups' | 'port_forwards' | 'terminal_themes';

/**
 * Makes a table hold just these records, for the transaction that applies synced data. Only what differs is written:
 * most syncs bring one change to thousands of records.
 */
export async function replaceRecords<Stored extends StoredRecord>(
  handle: DatabaseHandle,
  table: RecordTable,
  records: Stored[],
  write: (handle: DatabaseHandle, record: Stored) => Promise<void>,
): Promise<void> {
  const { gone, changed } = await compare(handle, table, records);
  await Promise.all(gone.map((id) => handle.run(`DELETE FROM ${table} WHERE id = ?`, [id])));
  await Promise.all(records.filter(({ id }) => changed.has(id)).map((record) => write(handle, record)));
}

/**
 * The same for records with secrets of their own. `rowFor` tells whether one without any has a row for them, `kept` which
 * ones stay in any case.
 */
export async function replaceSecretRecords<Stored extends StoredRecord, Field extends string>(
  handle: DatabaseHandle,
  table: RecordTable,
  secretTable: SecretTable<Field>,
  records: { record: Stored; secrets: Secrets<Field> }[],
  write: (handle: DatabaseHandle, record: Stored) => Promise<void>,
  rowFor: 'all' | 'those with secrets',
  kept: unknown[] = [],
): Promise<void> {
  const [{ gone, changed }, stored] = await Promise.all([
    compare(
      handle,
      table,
      records.map(({ record }) => record),
    ),
    // With the device key lost, the synced ones are what saves the user.
    readAllSecrets(handle, secretTable).catch(() => null),
  ]);
  await Promise.all(
    gone.map(async (id) => {
      if (kept.includes(id)) return;
      await deleteSecrets(handle, secretTable, id);
      await handle.run(`DELETE FROM ${table} WHERE id = ?`, [id]);
    }),
  );
  await Promise.all(
    records.map(async ({ record, secrets }) => {
      if (changed.has(record.id)) await write(handle, record);
      const before = stored?.get(record.id);
      const isSame =
        stored && secretTable.fields.every((field) => (before?.[field] ?? '') === (secrets[field] ?? ''));
      const hasRow = before !== undefined;
      const needsRow = rowFor === 'all' || secretTable.fields.some((field) => secrets[field]);
      if (isSame && hasRow === needsRow) return;
      if (!needsRow) return deleteSecrets(handle, secretTable, record.id);
      const all = Object.fromEntries(secretTable.fields.map((field) => [field, secrets[field] ?? '']));
      return writeSecrets(handle, secretTable, record.id, all as Secrets<Field>, record.updatedAt);
    }),
  );
}

async function compare(handle: DatabaseHandle, table: RecordTable, records: StoredRecord[]) {
  const rows = await handle.all<PayloadRow & { id: string }>(`SELECT id, payload FROM ${table}`);
  const stored = new Map(rows.map(({ id, payload }) => [id, payload]));
  const incoming = new Map(records.map((record) => [record.id, JSON.stringify(record)]));
  return {
    gone: [...stored.keys()].filter((id) => !incoming.has(id)),
    changed: new Set([...incoming].filter(([id, payload]) => stored.get(id) !== payload).map(([id]) => id)),
  };
}

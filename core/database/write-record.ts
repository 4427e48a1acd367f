import type { DatabaseHandle, SQLValue } from '#contract/platform/database.ts';
import { requireSoundRecord } from './sound-records.ts';

/** With copies of what its table is searched and sorted by. The time at which a record was made never changes there. */
export async function writeRecord(
  handle: DatabaseHandle,
  table: string,
  record: { id: string },
  copies: Record<string, SQLValue> = {},
): Promise<void> {
  requireSoundRecord(record);
  const row = { ...copies, payload: JSON.stringify(record) };
  const columns = Object.keys(row);
  const changes = columns.filter((name) => name !== 'createdAt').map((name) => `${name} = excluded.${name}`);
  await handle.run(
    `INSERT INTO ${table} (id, ${columns}) VALUES (?${', ?'.repeat(columns.length)})
     ON CONFLICT DO UPDATE SET ${changes}`,
    [record.id, ...Object.values(row)],
  );
}

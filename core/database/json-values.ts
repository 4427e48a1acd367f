import type { DatabaseHandle } from '#contract/platform/database.ts';

/** The default stands in for a key that was never written; a stored null is null. */
export async function getJSONValue<Value>(
  handle: DatabaseHandle,
  key: string,
  defaultValue: Value,
): Promise<Value> {
  const row = await handle.first<{ value: string }>('SELECT value FROM app_kv WHERE key = ?', [key]);
  return row ? JSON.parse(row.value) : defaultValue;
}

/** Null forgets a value. Reading a value to change it belongs into one queued step. */
export async function setJSONValue(handle: DatabaseHandle, key: string, value: unknown): Promise<void> {
  await handle.run(
    'INSERT INTO app_kv (key, value) VALUES (?, ?) ON CONFLICT DO UPDATE SET value = excluded.value',
    [key, JSON.stringify(value ?? null)],
  );
}

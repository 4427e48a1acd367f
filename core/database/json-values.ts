import { parseLongJSON, sealedTextAsJSON } from '#contract/long-json.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';

/** The default stands in for a key that was never written; a stored null is null. */
export async function getJSONValue<Value>(
  handle: DatabaseHandle,
  key: string,
  defaultValue: Value,
): Promise<Value> {
  const row = await readRow(handle, key);
  return row ? JSON.parse(row.value) : defaultValue;
}

/** Null forgets a value. Reading a value to change it belongs into one queued step. */
export async function setJSONValue(handle: DatabaseHandle, key: string, value: unknown): Promise<void> {
  await write(handle, key, JSON.stringify(value ?? null));
}

/** Null when there is none. */
export async function getSealedText(handle: DatabaseHandle, key: string): Promise<string | null> {
  const row = await readRow(handle, key);
  return row && (parseLongJSON(row.value) as string | null);
}

export const setSealedText = (handle: DatabaseHandle, key: string, text: string): Promise<void> =>
  write(handle, key, sealedTextAsJSON(text));

const readRow = (handle: DatabaseHandle, key: string) =>
  handle.first<{ value: string }>('SELECT value FROM app_kv WHERE key = ?', [key]);

async function write(handle: DatabaseHandle, key: string, json: string): Promise<void> {
  await handle.run(
    'INSERT INTO app_kv (key, value) VALUES (?, ?) ON CONFLICT DO UPDATE SET value = excluded.value',
    [key, json],
  );
}

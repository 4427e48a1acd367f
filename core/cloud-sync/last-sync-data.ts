import type { DatabaseHandle } from '#contract/platform/database.ts';
import { getSealedText, setJSONValue, setSealedText } from '#core/database/json-values.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { copyRow, findRow } from './kept-snapshot-records.ts';

// The last synced data can have megabytes, and every check for news reads the configuration. So it lies apart, under an
// id that changes with it, and whoever has read it once needs only the id.

export const lastSyncDataKey = 'cloud_sync_last_data_v1';

let known: { id: string; data: string | null } | null = null;

/** Records of earlier versions have no id. */
export async function readLastSyncData(handle: DatabaseHandle, id: unknown): Promise<string | null> {
  if (known && known.id === id) return known.data;
  const data = await getSealedText(handle, lastSyncDataKey);
  if (typeof id === 'string') known = { id, data };
  return data;
}

/** Resolves to the id for the record; the same when the data is what that one stands for. */
export async function writeLastSyncData(
  handle: DatabaseHandle,
  data: string | null,
  storedId: unknown,
): Promise<string> {
  if (known && known.id === storedId && known.data === data) return known.id;
  const row = data && findRow(data);
  const isCopied = row && (await copyRow(handle, row, lastSyncDataKey)).changes > 0;
  if (!isCopied)
    await (data ? setSealedText(handle, lastSyncDataKey, data) : setJSONValue(handle, lastSyncDataKey, null));
  known = { id: createVelmoraId(), data };
  return known.id;
}

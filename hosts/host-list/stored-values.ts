import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';

export const hostsSourceKey = 'hosts_asset_source';
export const collapsedSectionsKey = 'hosts_collapsed_sections';

/** What was read or written in this page, to be had without waiting. */
const known = new Map<string, unknown>();

export const knownStoredValue = (key: string): { value: unknown } | null =>
  known.has(key) ? { value: known.get(key) } : null;

export async function readStoredValue(key: string): Promise<unknown> {
  const value = await getJSONValue<unknown>(await openVelmoraDatabase(), key, undefined);
  if (!known.has(key)) known.set(key, value);
  return known.get(key);
}

export async function writeStoredValue(key: string, value: unknown): Promise<void> {
  known.set(key, value);
  await setJSONValue(await openVelmoraDatabase(), key, value);
}

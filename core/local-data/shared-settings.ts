import { asPlainRecord } from '#contract/plain-record.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';

/** One record that all devices share, with a part for each owner. */
export const sharedSettingsKey = 'settings_shared';

export type SharedSettingsPart = 'appearance' | 'ai' | 'zorvane' | 'terminal' | 'privacy' | 'sftp';

export const readSharedSettings = async (handle: DatabaseHandle): Promise<Record<string, unknown>> =>
  asPlainRecord(await getJSONValue<unknown>(handle, sharedSettingsKey, null));

/** Leaves the other parts as they are. */
export async function writeSharedSettings(
  handle: DatabaseHandle,
  part: SharedSettingsPart,
  value: unknown,
): Promise<void> {
  const settings = await readSharedSettings(handle);
  await setJSONValue(handle, sharedSettingsKey, { ...settings, [part]: value, updatedAt: Date.now() });
}

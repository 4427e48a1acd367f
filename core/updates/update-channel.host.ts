import { asPlainRecord } from '#contract/plain-record.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { withLocalDataAccess } from '#core/local-data/local-data-queue.ts';

export type UpdateChannel = 'stable' | 'beta';

/** Stays on this device. */
export interface AndroidVersionSettings {
  channel: UpdateChannel;
}

const key = 'mobile_version_settings_v1';

export async function getAndroidVersionSettings(): Promise<AndroidVersionSettings> {
  const { channel } = asPlainRecord(await getJSONValue<unknown>(await openVelmoraDatabase(), key, null));
  return { channel: channel === 'beta' ? 'beta' : 'stable' };
}

export const saveAndroidVersionSettings = (settings: AndroidVersionSettings): Promise<void> =>
  withLocalDataAccess(async () => setJSONValue(await openVelmoraDatabase(), key, settings));

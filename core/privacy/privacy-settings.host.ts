import { isPlainRecord } from '#contract/plain-record.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { localDataMutation, notSynced } from '#core/local-data/local-data-mutation.ts';
import { readSharedSettings, writeSharedSettings } from '#core/local-data/shared-settings.ts';

export interface PrivacySettings {
  telemetryEnabled: boolean;
  /** From other versions of the app. */
  [other: string]: unknown;
}

export async function getPrivacySettings(): Promise<PrivacySettings> {
  return normalizePrivacySettings((await readSharedSettings(await openVelmoraDatabase())).privacy);
}

export const saveTelemetryEnabled = localDataMutation(async (handle, telemetryEnabled: boolean) => {
  const { privacy: stored } = await readSharedSettings(handle);
  const earlier = normalizePrivacySettings(stored);
  if (isPlainRecord(stored) && earlier.telemetryEnabled === telemetryEnabled) return notSynced(earlier);
  const privacy: PrivacySettings = { ...earlier, telemetryEnabled };
  await writeSharedSettings(handle, 'privacy', privacy);
  return privacy;
});

function normalizePrivacySettings(value: unknown): PrivacySettings {
  const stored = isPlainRecord(value) ? value : {};
  return { ...stored, telemetryEnabled: stored.telemetryEnabled !== false };
}

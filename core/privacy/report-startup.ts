import { currentAppVersion } from '#core/app-version.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { withLocalDataAccess } from '#core/local-data/local-data-queue.ts';
import { platform } from '#platform/platform.ts';
import { getPrivacySettings } from './privacy-settings.host.ts';

/** Once for each start. Nobody waits for it, and nobody is told when it fails. */
export async function reportStartup(): Promise<void> {
  try {
    const engine = platform().modules.find('VelmoraSSH');
    if (!platform().build.telemetryUrl || !engine?.reportStartupTelemetry) return;
    const { telemetryEnabled } = await getPrivacySettings();
    // Who doesn't want to be counted gets no number either.
    const deviceId = telemetryEnabled ? await readDeviceId() : '';
    await engine.reportStartupTelemetry(deviceId, currentAppVersion(), telemetryEnabled);
  } catch (error) {
    console.warn('[Telemetry] Failed to start telemetry', error);
  }
}

/** This id stands nowhere else, so that nothing leads from it to an account. */
const readDeviceId = () =>
  withLocalDataAccess(async () => {
    const database = await openVelmoraDatabase();
    const known = await getJSONValue<unknown>(database, 'telemetry_device_id', null);
    if (typeof known === 'string' && known) return known;
    const id = crypto.randomUUID();
    await setJSONValue(database, 'telemetry_device_id', id);
    return id;
  });

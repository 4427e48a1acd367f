import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { platform } from '#platform/platform.ts';

const deviceIdKey = 'sync_device_id_v1';

let lookUp: Promise<string> | null = null;

/** Made at the first use. It never leaves this device's database but in what the device writes to the cloud. */
export function getSyncDeviceID(): Promise<string> {
  lookUp ??= findDeviceId().catch((error) => {
    lookUp = null;
    throw error;
  });
  return lookUp;
}

export function getSyncDeviceName(): string {
  const { name, model } = platform().device;
  return name || model || 'Velmora android';
}

async function findDeviceId(): Promise<string> {
  return (await openVelmoraDatabase()).transaction(async (handle) => {
    const stored = await getJSONValue<string | null>(handle, deviceIdKey, null);
    if (stored) return stored;
    const id = crypto.randomUUID();
    await setJSONValue(handle, deviceIdKey, id);
    return id;
  });
}

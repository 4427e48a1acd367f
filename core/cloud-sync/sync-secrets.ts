import { asPlainRecord, isPlainRecord } from '#contract/plain-record.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';
import { decodePlaintextSecret } from '#core/database/plaintext-secret.ts';
import { secretFieldsOf, syncPlaceNames } from './sync-places.ts';

// The secrets of each place are stored apart. In the record their fields are empty.

type Settings = Record<string, unknown>;

/** Rejects when one can't be read. Earlier versions kept them in the record, in clear. */
export const readSyncSecrets = (handle: DatabaseHandle, config: Settings): Promise<Settings> =>
  mapPlaces(config, async (place, settings, fields) => {
    const sealed = await handle.secrets.readAll(secretName(place, ''));
    return fields.map(
      (field) => decodePlaintextSecret(settings[field]) ?? sealed[secretName(place, field)] ?? '',
    );
  });

/** Resolves to the settings without them. */
export const writeSyncSecrets = (handle: DatabaseHandle, config: Settings): Promise<Settings> =>
  mapPlaces(config, (place, settings, fields) =>
    Promise.all(
      fields.map(async (field) => {
        const [name, secret] = [secretName(place, field), settings[field]];
        await (secret ? handle.secrets.write(name, String(secret)) : handle.secrets.delete(name));
        return '';
      }),
    ),
  );

/** Moves those in clear, and empties their fields in the given settings. */
export async function sealSyncSecrets(handle: DatabaseHandle, config: Settings): Promise<void> {
  for (const place of syncPlaceNames) {
    const settings = config[place];
    if (!isPlainRecord(settings)) continue;
    for (const field of secretFieldsOf(place)) {
      const secret = decodePlaintextSecret(settings[field]);
      if (secret === undefined) continue;
      await handle.secrets.write(secretName(place, field), secret);
      settings[field] = '';
    }
  }
}

export const deleteSyncSecrets = (handle: DatabaseHandle): Promise<Settings> => writeSyncSecrets(handle, {});

/** `change` gives the new values of a place's secret fields, in their order. */
async function mapPlaces(
  config: Settings,
  change: (place: string, settings: Settings, fields: string[]) => Promise<string[]>,
): Promise<Settings> {
  const places = syncPlaceNames.map(async (place) => {
    const fields = secretFieldsOf(place);
    if (fields.length === 0) return [];
    const settings = asPlainRecord(config[place]);
    const values = await change(place, settings, fields);
    return [
      [place, { ...settings, ...Object.fromEntries(fields.map((field, index) => [field, values[index]])) }],
    ];
  });
  return { ...config, ...Object.fromEntries((await Promise.all(places)).flat()) };
}

const secretName = (place: string, field: string): string => `cloud_sync/${place}/${field}`;

import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';

/** The values that screens keep on this device, by their names in the library. A page gets at no others. */
const screenValues = [
  'hosts_asset_source',
  'hosts_collapsed_sections',
  'network_proxy_v2_upgrade_notice_acknowledged',
] as const;

export type ScreenValue = (typeof screenValues)[number];

/** Undefined for one that was never written. */
export async function readScreenValue(name: ScreenValue): Promise<unknown> {
  return getJSONValue<unknown>(await openVelmoraDatabase(), known(name), undefined);
}

export async function writeScreenValue(name: ScreenValue, value: unknown): Promise<void> {
  await setJSONValue(await openVelmoraDatabase(), known(name), value);
}

function known(name: ScreenValue): string {
  if (!screenValues.includes(name)) throw new Error('No screen keeps this value.');
  return name;
}

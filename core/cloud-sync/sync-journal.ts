import type { ListHistory, SyncAssetLogo } from '#contract/ssh/sync-data.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';

// What sync has to know after an answer was lost, the app was ended, or another device has changed the password.

export const startedUploadKey = 'cloud_sync_started_upload_v1';
export const keptBaseName = 'cloud_sync/base';

/** An upload that may have succeeded without this device hearing of it. */
export interface StartedUpload {
  /** Of the envelope. */
  sha256: string;
  /** The local changes up to this revision are in it. */
  localRevision: number;
  /** It also holds other devices' changes, which are not applied here yet. */
  isMerge: boolean;
  assetLogos: SyncAssetLogo[];
  listHistory: ListHistory;
  /** Only with a new password. */
  passphraseCheck?: string | undefined;
}

export async function rememberStartedUpload(upload: StartedUpload): Promise<void> {
  await setJSONValue(await openVelmoraDatabase(), startedUploadKey, upload);
}

export const getStartedUpload = async (): Promise<StartedUpload | null> =>
  getJSONValue<StartedUpload | null>(await openVelmoraDatabase(), startedUploadKey, null);

/** The last synced snapshot in clear text, sealed for this device, and the signature it had in the cloud. */
export interface KeptBase {
  signature: string;
  data: string;
}

export async function keepBase(base: KeptBase): Promise<void> {
  await (await openVelmoraDatabase()).secrets.write(keptBaseName, JSON.stringify(base));
}

export async function getKeptBase(): Promise<KeptBase | null> {
  const text = await (await openVelmoraDatabase()).secrets.read(keptBaseName);
  return text ? JSON.parse(text) : null;
}

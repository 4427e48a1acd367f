/*
 * Opens the database anew for each call and passes it to the record functions, so callers need no
 * handle. Snapshots and their list go through those records, while a clear-text copy goes to the
 * device's secret store under a name made from the same id.
 */
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import {
  addKeptSnapshot,
  clearTextName,
  type KeptSnapshot,
  noteLatestContent,
  readKeptContent,
  readKeptList,
} from './kept-snapshot-records.ts';

export const listKeptSnapshots = async (): Promise<KeptSnapshot[]> =>
  readKeptList(await openVelmoraDatabase());

export const readKeptSnapshot = async (id: string): Promise<string | null> =>
  readKeptContent(await openVelmoraDatabase(), id);

export async function keepSnapshot(
  { id, generation, version, deviceId, upload }: KeptSnapshot,
  data: string,
): Promise<void> {
  // A missing `upload` leaves no key at all, and picking the fields keeps others of the caller's
  // object out.
  const snapshot = { id, generation, version, deviceId, ...(upload && { upload }) };
  const database = await openVelmoraDatabase();
  await database.transaction((handle) => addKeptSnapshot(handle, snapshot, data));
  // After the transaction has resolved, so that a failed write leaves nothing noted that was not
  // stored.
  noteLatestContent(id, data);
}

/** In clear text, sealed for this device: after a change of the password nothing else opens it. */
export async function sealClearSnapshot(id: string, text: string): Promise<void> {
  await (await openVelmoraDatabase()).secrets.write(clearTextName(id), text);
}

export const readClearSnapshot = async (id: string): Promise<string | null> =>
  (await openVelmoraDatabase()).secrets.read(clearTextName(id));

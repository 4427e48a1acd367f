import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { DeletedRecords, Lineage } from '#contract/ssh/sync-config.ts';
import type { SyncAssetLogo } from '#contract/ssh/sync-data.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';

// Snapshots that this device's library was made from, and uploads that may have arrived without an answer. When the cloud
// holds a library that was not made from the last synced one, the newest of these that both share is their common past.

/** The list alone is read to decide; each content lies in a row of its own, as it was encrypted. */
export interface KeptSnapshot {
  id: string;
  generation: number;
  version: number;
  /** This device has sent it, and not heard yet that it arrived. */
  upload?: StartedUpload;
}

export interface StartedUpload {
  /** The local changes up to this revision are in it. */
  localRevision: number;
  assetLogos: SyncAssetLogo[];
  deleted?: DeletedRecords | undefined;
  /** Only with a new password. */
  passphraseCheck?: string | undefined;
}

const listKey = 'cloud_sync_kept_v1';
const contentKey = (id: string) => `${listKey}/${id}`;
const clearName = (id: string) => `cloud_sync/kept/${id}`;

/** Those of the last syncs all stay, at least four and as many as have room. Of older ones fewer and fewer do. */
const mostGenerations = 100;
const room = 16_000_000;

/** Content that was written last: it needn't travel again to become the last synced one. */
let latest: { id: string; data: string } | null = null;

export const listKeptSnapshots = async (): Promise<KeptSnapshot[]> => readList(await openVelmoraDatabase());

export const readKeptSnapshot = async (id: string): Promise<string | null> =>
  getJSONValue<string | null>(await openVelmoraDatabase(), contentKey(id), null);

export const keepSnapshot = async (
  { id, generation, version, upload }: KeptSnapshot,
  data: string,
): Promise<void> => {
  const snapshot = { id, generation, version, ...(upload && { upload }) };
  await (await openVelmoraDatabase()).transaction(async (handle) => {
    await setJSONValue(handle, contentKey(snapshot.id), data);
    await add(handle, snapshot);
  });
  latest = { id: snapshot.id, data };
};

/** In clear text, sealed for this device: after a change of the password nothing else opens it. */
export async function sealClearSnapshot(id: string, text: string): Promise<void> {
  await (await openVelmoraDatabase()).secrets.write(clearName(id), text);
}

export const readClearSnapshot = async (id: string): Promise<string | null> =>
  (await openVelmoraDatabase()).secrets.read(clearName(id));

/** Copies the content of another row here, or to there, within the database. */
export const copyRow = (handle: DatabaseHandle, from: string, to: string) =>
  handle.run(
    `INSERT INTO app_kv (key, value) SELECT ?, value FROM app_kv WHERE key = ?
     ON CONFLICT DO UPDATE SET value = excluded.value`,
    [to, from],
  );

/** The row that holds this data already, or null. */
export const findRow = (data: string): string | null =>
  latest?.data === data ? contentKey(latest.id) : null;

/** What was synced last until now, and lies in the given row. */
export async function keepFormer(
  handle: DatabaseHandle,
  { id, generation }: Lineage,
  version: number,
  row: string,
): Promise<void> {
  await copyRow(handle, row, contentKey(id));
  await add(handle, { id, generation, version });
}

/** Forgets what the library wasn't made from, and most of what lies far back. */
export async function tidySnapshots(handle: DatabaseHandle, lineage: Lineage, size: number): Promise<void> {
  const newestGenerations = Math.max(4, Math.min(mostGenerations, room / size));
  const list = await readList(handle);
  const known = new Set([lineage.id, ...lineage.ancestors]);
  const taken = new Set<number>();
  const kept = list
    // What was sent in vain is in the snapshot that has arrived since.
    .filter(({ id, upload }) => id === lineage.id || (known.has(id) && !upload))
    // The oldest of its age first: it stays until it has become one of the next age.
    .toReversed()
    .filter(({ generation }) => {
      const steps = lineage.generation - generation;
      if (steps <= newestGenerations) return true;
      const age = Math.floor(Math.log2(steps));
      if (taken.has(age)) return false;
      taken.add(age);
      return true;
    })
    .toReversed()
    .map(({ upload, ...snapshot }) => snapshot);
  await forget(
    handle,
    list.filter(({ id }) => !kept.some((snapshot) => snapshot.id === id)),
  );
  await setJSONValue(handle, listKey, kept);
}

export async function forgetAllSnapshots(handle: DatabaseHandle): Promise<void> {
  await forget(handle, await readList(handle).catch(() => []));
  await setJSONValue(handle, listKey, []);
  latest = null;
}

const readList = (handle: DatabaseHandle) => getJSONValue<KeptSnapshot[]>(handle, listKey, []);

async function add(handle: DatabaseHandle, snapshot: KeptSnapshot): Promise<void> {
  const others = (await readList(handle)).filter(({ id }) => id !== snapshot.id);
  const list = [snapshot, ...others].toSorted((one, two) => two.generation - one.generation);
  await setJSONValue(handle, listKey, list);
}

async function forget(handle: DatabaseHandle, snapshots: KeptSnapshot[]): Promise<void> {
  for (const { id } of snapshots) {
    await handle.run('DELETE FROM app_kv WHERE key = ?', [contentKey(id)]);
    await handle.secrets.delete(clearName(id));
  }
}

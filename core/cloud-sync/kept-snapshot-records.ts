import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { Lineage, SnapshotNotes } from '#contract/ssh/sync-config.ts';
import type { SyncAssetLogo } from '#contract/ssh/sync-data.ts';
import { getJSONValue, getSealedText, setJSONValue, setSealedText } from '#core/database/json-values.ts';

// Snapshots that this device's library was made from, and uploads that may have arrived without an answer. When the cloud
// holds a library that was not made from the last synced one, the newest of these that both share is their common past.

/** The list alone is read to decide; each content lies in a row of its own, as it was encrypted. */
export interface KeptSnapshot {
  id: string;
  generation: number;
  version: number;
  /** Who has written it. */
  deviceId?: string | undefined;
  /** This device has sent it, and not heard yet that it arrived. */
  upload?: StartedUpload;
}

export interface StartedUpload extends SnapshotNotes {
  /** The local changes up to this revision are in it. */
  localRevision: number;
  assetLogos: SyncAssetLogo[];
  /** Snapshots whose place it takes, though this device's library may hold nothing of them. */
  replaced?: string[] | undefined;
  /** Only with a new password. */
  passphraseCheck?: string | undefined;
}

const listKey = 'cloud_sync_kept_v1';
const contentKey = (id: string) => `${listKey}/${id}`;
export const clearTextName = (id: string) => `cloud_sync/kept/${id}`;

/** Those of the last syncs all stay, at least four and as many as have room. Of older ones fewer and fewer do. */
const mostGenerations = 100;
const room = 16_000_000;
const newestThatStay = (size: number): number => Math.max(4, Math.min(mostGenerations, room / size));

/** Content that was written last: it needn't travel again to become the last synced one. */
let latest: { id: string; data: string } | null = null;

export const readKeptContent = (handle: DatabaseHandle, id: string): Promise<string | null> =>
  getSealedText(handle, contentKey(id));

/** Once the transaction is through, `noteLatestContent` has to follow. */
export async function addKeptSnapshot(
  handle: DatabaseHandle,
  snapshot: KeptSnapshot,
  data: string,
): Promise<void> {
  await setSealedText(handle, contentKey(snapshot.id), data);
  await add(handle, snapshot);
  // A place that is full refuses one upload after the other.
  const list = await readKeptList(handle);
  const refused = list.filter(({ upload }) => upload).slice(newestThatStay(data.length));
  if (refused.length === 0) return;
  await forget(handle, refused);
  await setJSONValue(
    handle,
    listKey,
    list.filter((kept) => !refused.includes(kept)),
  );
}

export function noteLatestContent(id: string, data: string): void {
  latest = { id, data };
}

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

/** Keeps the snapshot that was synced last until now. Its content lies in the given row. */
export async function keepFormer(handle: DatabaseHandle, snapshot: KeptSnapshot, row: string): Promise<void> {
  await copyRow(handle, row, contentKey(snapshot.id));
  await add(handle, snapshot);
}

/** Forgets what the library wasn't made from, and most of what lies far back. */
export async function tidySnapshots(handle: DatabaseHandle, lineage: Lineage, size: number): Promise<void> {
  const newestGenerations = newestThatStay(size);
  const list = await readKeptList(handle);
  const known = new Set([lineage.id, ...lineage.ancestors]);
  const taken = new Set<number>();
  const kept = list
    // What was sent in vain is in any snapshot that was sent later and has arrived.
    .filter(
      ({ id, generation, upload }) =>
        id === lineage.id || (known.has(id) && (!upload || generation > lineage.generation)),
    )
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

/** `last` was synced last: only its clear text lies here. */
export async function forgetAllSnapshots(handle: DatabaseHandle, last: Lineage | undefined): Promise<void> {
  const kept: { id: string }[] = await readKeptList(handle).catch(() => []);
  await forget(handle, last ? [last, ...kept] : kept);
  await setJSONValue(handle, listKey, []);
  latest = null;
}

export const readKeptList = (handle: DatabaseHandle): Promise<KeptSnapshot[]> =>
  getJSONValue<KeptSnapshot[]>(handle, listKey, []);

async function add(handle: DatabaseHandle, snapshot: KeptSnapshot): Promise<void> {
  const others = (await readKeptList(handle)).filter(({ id }) => id !== snapshot.id);
  const list = [snapshot, ...others].toSorted((one, two) => two.generation - one.generation);
  await setJSONValue(handle, listKey, list);
}

async function forget(handle: DatabaseHandle, snapshots: { id: string }[]): Promise<void> {
  for (const { id } of snapshots) {
    await handle.run('DELETE FROM app_kv WHERE key = ?', [contentKey(id)]);
    await handle.secrets.delete(clearTextName(id));
  }
}

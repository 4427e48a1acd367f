import { notifyCloudSyncConfigChanged } from '#core/cloud-sync/cloud-sync-config-store.ts';
import { createSignal } from '#core/signal.ts';

const localDataChanged = createSignal();
const cloudSyncLocalDataChanged = createSignal();
const cloudSyncDataApplied = createSignal();

/** Something that is synced has changed on this device. */
export const subscribeLocalDataChanges = localDataChanged.listen;

/** The same, while sync is configured: the change is marked and waits for the next sync. */
export const subscribeCloudSyncLocalChanges = cloudSyncLocalDataChanged.listen;

/** Sync has replaced local data: whoever holds some of it in memory loads it again. */
export const subscribeCloudSyncDataApplied = cloudSyncDataApplied.listen;

export const notifyCloudSyncDataApplied = cloudSyncDataApplied.emit;

/** After a change was stored; `isMarked` when sync is configured and knows of it. */
export function announceLocalChange(isMarked: boolean): void {
  localDataChanged.emit();
  if (!isMarked) return;
  notifyCloudSyncConfigChanged();
  cloudSyncLocalDataChanged.emit();
}

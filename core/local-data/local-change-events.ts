import { markCloudSyncConfigDirty } from '#core/cloud-sync/cloud-sync-config-store.ts';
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

/**
 * Ends every change of synced data, inside its queued step but after its transaction. Rejects when the sync
 * configuration is damaged: the change is stored, but would never leave this device unnoticed.
 */
export async function markCloudSyncLocalDirty(): Promise<void> {
  localDataChanged.emit();
  if (await markCloudSyncConfigDirty()) cloudSyncLocalDataChanged.emit();
}

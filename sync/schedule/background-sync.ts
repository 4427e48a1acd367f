import { getCloudSyncPlan, getRememberedSyncPassphrase } from '#core/cloud-sync/cloud-sync-config-store.ts';
import { platform } from '#platform/platform.ts';
import { getSyncAccess } from '#sync/access/sync-access.ts';
import { autoSyncCloud } from '#sync/engine/automatic-sync.ts';
import { resetCloudSyncStatus } from '#sync/engine/cloud-sync-status.ts';
import { isSyncOperationPending } from '#sync/engine/operation-queue.ts';
import { setCloudSyncSessionPassphrase } from '#sync/engine/session-passphrase.ts';

const taskId = 'velmora-cloud-sync';
const shortestIntervalMinutes = 15;

/** What this run has registered. */
let registeredMinutes = 0;

export const defineCloudSyncBackgroundTask = (): void =>
  platform().backgroundTasks.define(taskId, syncInBackground);

/** Nobody is there to type the password, so the task needs one that is remembered. */
export async function updateCloudSyncBackgroundTask(): Promise<void> {
  const tasks = platform().backgroundTasks;
  const plan = await getCloudSyncPlan();
  const isWanted = plan?.autoSyncEnabled && (await getRememberedSyncPassphrase()) !== null;
  if (!isWanted) {
    if (await tasks.isRegistered(taskId)) await tasks.unregister(taskId);
    registeredMinutes = 0;
    return;
  }
  if (!(await tasks.isAvailable())) {
    registeredMinutes = 0;
    return;
  }
  const seconds = plan.autoSyncIntervalSeconds;
  const minutes = Math.max(shortestIntervalMinutes, Math.ceil(seconds / 60));
  const isRegistered = await tasks.isRegistered(taskId);
  if (isRegistered && minutes === registeredMinutes) return;
  if (isRegistered) await tasks.unregister(taskId);
  await tasks.register(taskId, minutes);
  registeredMinutes = minutes;
}

async function syncInBackground(): Promise<'success' | 'failure'> {
  try {
    const plan = await getCloudSyncPlan();
    const passphrase = plan?.autoSyncEnabled ? await getRememberedSyncPassphrase() : null;
    if (!passphrase || (await getSyncAccess(plan)).status !== 'allowed') return 'success';
    // The user may have changed the password or answered a conflict since the last time.
    if (!isSyncOperationPending()) {
      setCloudSyncSessionPassphrase(passphrase);
      resetCloudSyncStatus();
    }
    await autoSyncCloud();
    return 'success';
  } catch (error) {
    console.error('[cloud-sync] background sync failed', error);
    return 'failure';
  }
}

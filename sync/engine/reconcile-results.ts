import type { Unlisten } from '#contract/listen.ts';
import type { SyncReconcileResult } from './reconcile.ts';

const listeners = new Set<(result: SyncReconcileResult) => void>();

/** Hears of every sync that nobody waits for, of saved configurations and of answered conflicts. */
export function subscribeCloudSyncReconcileResults(
  listener: (result: SyncReconcileResult) => void,
): Unlisten {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function notifyReconcileResult(result: SyncReconcileResult): void {
  for (const listener of listeners) {
    try {
      listener(result);
    } catch (error) {
      console.error('[cloud-sync] reconcile result listener failed', error);
    }
  }
}

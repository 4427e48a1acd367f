import { useSyncExternalStore } from 'react';
import { isSyncUnlocked } from '#sync/engine/cloud-sync-status.ts';
import { type SyncPauseReason, syncPause } from '#sync/schedule/sync-pause.ts';
import { useCloudSyncStatus } from './use-cloud-sync-status.ts';

/** Why sync doesn't come through. Null: it does, as far as is known. */
export function useSyncTrouble(): SyncPauseReason | null {
  const { conflict } = useCloudSyncStatus();
  const pause = useSyncExternalStore(syncPause.listen, syncPause.get);
  const isUnlocked = useSyncExternalStore(isSyncUnlocked.listen, isSyncUnlocked.get);
  const { reason = null } = pause ?? {};
  const isSettled = reason === 'conflict' || (reason === 'locked' && isUnlocked);
  return conflict ? 'conflict' : isSettled ? null : reason;
}

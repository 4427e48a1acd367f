import { useSyncExternalStore } from 'react';
import { isSyncUnlocked } from '#sync/engine/cloud-sync-status.ts';
import { syncPause } from '#sync/schedule/sync-pause.ts';
import { useCloudSyncStatus } from '#sync/screens/use-cloud-sync-status.ts';
import { MoreScreen } from '#ui/more/more-screen.tsx';

export default function More() {
  const { conflict } = useCloudSyncStatus();
  const pause = useSyncExternalStore(syncPause.listen, syncPause.get);
  const isUnlocked = useSyncExternalStore(isSyncUnlocked.listen, isSyncUnlocked.get);
  const { reason = null } = pause ?? {};
  const isSettled = reason === 'conflict' || (reason === 'locked' && isUnlocked);
  return <MoreScreen syncTrouble={conflict ? 'conflict' : isSettled ? null : reason} />;
}

import type { SyncDecision, SyncState } from '#contract/ssh/sync.ts';

/** What a sync has to do. Changes on both sides are never settled here: the app merges them, or asks. */
export function decide(state: SyncState): SyncDecision {
  const { remote, lastSyncVersion, localDirty, localHasData } = state;
  if (!remote) return { action: 'upload' };
  if (lastSyncVersion === 0)
    return localHasData || localDirty ? conflict('INITIAL_CONFLICT') : { action: 'download' };
  if (remote.version === lastSyncVersion) return { action: localDirty ? 'upload' : 'none' };
  // The cloud went back to an older state.
  if (remote.version < lastSyncVersion) return conflict('INITIAL_CONFLICT');
  // Also where this device wrote it: a merge that was never applied here holds other devices' changes.
  return localDirty ? conflict('LOCAL_DIRTY_CONFLICT') : { action: 'download' };
}

const conflict = (errorCode: NonNullable<SyncDecision['errorCode']>): SyncDecision => ({
  action: 'none',
  errorCode,
});

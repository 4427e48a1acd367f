import type { CloudSyncStatus } from '#sync/engine/cloud-sync-status.ts';

/** Where sync stands, in one word. */
export type SyncPageStatus =
  'working' | 'conflict' | 'failed' | 'locked' | 'unknown' | 'pending' | 'empty' | 'changed' | 'checked';

interface SyncFacts {
  status: CloudSyncStatus;
  /** An action of the screen runs. */
  busy: boolean;
  locked: boolean;
  /** Local changes wait. */
  pending: boolean;
  /** 0: never synced. */
  localVersion: number;
  /** Null: the cloud is empty. Missing: not looked at yet. */
  remoteVersion: number | null | undefined;
}

/** What matters most comes first. */
export function syncPageStatus({
  status,
  busy,
  locked,
  pending,
  localVersion,
  remoteVersion,
}: SyncFacts): SyncPageStatus {
  if (busy || status.phase !== 'idle') return 'working';
  if (status.conflict) return 'conflict';
  if (status.error) return 'failed';
  if (locked) return 'locked';
  if (remoteVersion === undefined) return 'unknown';
  if (pending) return 'pending';
  if (remoteVersion === null) return 'empty';
  return remoteVersion === localVersion ? 'checked' : 'changed';
}

import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import type { CloudSyncStatus } from '#sync/engine/cloud-sync-status.ts';
import { matchesEnvelopeSignature } from '#sync/remote/sync-envelope-format.ts';

/** Where sync stands, in one word. */
export type SyncPageStatus =
  | 'working'
  | 'conflict'
  | 'serverKey'
  | 'failed'
  | 'locked'
  | 'unknown'
  | 'pending'
  | 'empty'
  | 'changed'
  | 'checked';

interface SyncFacts {
  status: CloudSyncStatus;
  /** An action of the screen runs. */
  busy: boolean;
  locked: boolean;
  /** Local changes wait. */
  pending: boolean;
  /** Of the snapshot that this device has synced last. */
  lastSignature: string | undefined;
  /** Null: the cloud is empty. Missing: not looked at yet. */
  remote: SyncEnvelope | null | undefined;
}

/** What matters most comes first. */
export function syncPageStatus({
  status,
  busy,
  locked,
  pending,
  lastSignature = '',
  remote,
}: SyncFacts): SyncPageStatus {
  if (busy || status.phase !== 'idle') return 'working';
  if (status.conflict) return 'conflict';
  if (status.error) return status.isServerUnknown ? 'serverKey' : 'failed';
  if (locked) return 'locked';
  if (remote === undefined) return 'unknown';
  if (pending) return 'pending';
  if (remote === null) return 'empty';
  // Two devices can give different libraries the same number.
  return matchesEnvelopeSignature(lastSignature, remote) ? 'checked' : 'changed';
}

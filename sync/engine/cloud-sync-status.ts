import type { ChangedHostKey } from '#contract/ssh/session.ts';
import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncConflictItem, SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { createSignal } from '#core/signal.ts';

export type SyncPhase =
  | 'idle'
  /** For its turn. */
  | 'waiting'
  | 'checking'
  | 'testing'
  | 'saving'
  | 'decrypting'
  | 'encrypting'
  | 'uploading'
  | 'downloading'
  | 'applying';

/** What the user sees of sync. Every change makes a new record. */
export interface CloudSyncStatus {
  phase: SyncPhase;
  /** Of the last operation that failed, in the user's language. */
  error: string | null;
  /** The user has to decide something before sync goes on by itself. */
  conflict: boolean;
  /** What `remote` was read for. */
  config?: CloudSyncConfig | undefined;
  /** Null: the cloud is empty. Missing: not looked at yet. */
  remote?: SyncEnvelope | null | undefined;
  /** What lies there can't be read, and may be overwritten. `remote` is missing. */
  isDamaged?: boolean | undefined;
  /** When `remote` was read; milliseconds since 1970. */
  checkedAt?: number | undefined;
  mergeConflicts?: SyncConflictItem[] | undefined;
  /** The server shows another key than before. Sync goes on once the user has accepted it. */
  serverKey?: ChangedHostKey | undefined;
  /** Answers count only for the merge that has this token. */
  mergeToken?: string | undefined;
}

const idle: CloudSyncStatus = { phase: 'idle', error: null, conflict: false };

let status = idle;
const statusChanged = createSignal();

export const getCloudSyncStatus = (): CloudSyncStatus => status;

export const subscribeCloudSyncStatus = statusChanged.listen;

export function updateCloudSyncStatus(change: Partial<CloudSyncStatus>): void {
  status = { ...status, ...change };
  statusChanged.emit();
}

export function resetCloudSyncStatus(): void {
  status = idle;
  statusChanged.emit();
}

export const observeRemote = (config: CloudSyncConfig, remote: SyncEnvelope | null): void =>
  updateCloudSyncStatus({ config, remote, isDamaged: false, checkedAt: Date.now() });

export const observeDamage = (config: CloudSyncConfig): void =>
  updateCloudSyncStatus({ config, remote: undefined, isDamaged: true, checkedAt: undefined });

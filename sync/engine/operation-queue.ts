import { translateError } from '#core/errors/translate-error.ts';
import { SyncServerKeyError } from '#sync/remote/sync-provider.ts';
import {
  getCloudSyncStatus,
  nothingToDecide,
  type SyncPhase,
  updateCloudSyncStatus,
} from './cloud-sync-status.ts';
import { SyncConflictError } from './sync-conflict-errors.ts';

// One sync operation at a time. One may wait for the local data queue, never the other way round.

let operationChain: Promise<unknown> = Promise.resolve();
let pendingOperationCount = 0;

export const isSyncOperationPending = (): boolean => pendingOperationCount > 0;

/** Settles when all that was queued so far has ended. */
export const whenOperationsEnd = (): Promise<unknown> => operationChain;

/** The next start clears what the last operation has reported. A standing conflict stays where it says so. */
export function enqueueSyncOperation<Result>(
  startPhase: SyncPhase,
  keepsConflict: boolean,
  work: () => Promise<Result>,
): Promise<Result> {
  pendingOperationCount++;
  if (getCloudSyncStatus().phase === 'idle') updateCloudSyncStatus({ phase: 'waiting' });
  const operation = operationChain.then(() => run(startPhase, keepsConflict, work));
  operationChain = operation.catch(() => {});
  return operation;
}

async function run<Result>(
  phase: SyncPhase,
  keepsConflict: boolean,
  work: () => Promise<Result>,
): Promise<Result> {
  const standing = keepsConflict && getCloudSyncStatus().conflict;
  updateCloudSyncStatus({ phase, ...(!standing && nothingToDecide) });
  try {
    return await work();
  } catch (failure) {
    // What only came at the wrong moment needs nobody to decide: the next sync tries again.
    const isConflict = failure instanceof SyncConflictError && !failure.isRace;
    updateCloudSyncStatus({
      error: translateError(failure),
      isServerUnknown: failure instanceof SyncServerKeyError,
      conflict: standing || isConflict,
    });
    throw failure;
  } finally {
    pendingOperationCount--;
    updateCloudSyncStatus({ phase: pendingOperationCount > 0 ? 'waiting' : 'idle' });
  }
}

import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { getCloudSyncPlan, getRememberedSyncPassphrase } from '#core/cloud-sync/cloud-sync-config-store.ts';
import { AppError } from '#core/errors/app-error.ts';
import { requireSyncAccess } from '#sync/access/sync-access.ts';
import {
  getCloudSyncStatus,
  nothingToDecide,
  observeRemote,
  updateCloudSyncStatus,
} from './cloud-sync-status.ts';
import { passphraseChanged } from './open-snapshot.ts';
import { enqueueSyncOperation, isSyncOperationPending, whenOperationsEnd } from './operation-queue.ts';
import { reconcileCloudSyncInternal, type SyncReconcileResult } from './reconcile.ts';
import { readRemote } from './remote-cache.ts';
import { requireConfig } from './require-config.ts';
import { getCloudSyncSessionPassphrase, setCloudSyncSessionPassphrase } from './session-passphrase.ts';

/** How long a look at the cloud counts as fresh. */
const freshMs = 30_000;

let sharedReconcile: Promise<SyncReconcileResult | null> | null = null;
let inflightInspect: Promise<SyncEnvelope | null> | null = null;

/** The user wants to sync now. Joins a sync that runs already. */
export async function reconcileCloudSync(passphrase: string): Promise<SyncReconcileResult> {
  for (;;) {
    const joined = sharedReconcile;
    const inspection = inflightInspect;
    const result = await (joined ??
      shareReconcile(async () => {
        await inspection;
        return enqueueSyncOperation('checking', false, () =>
          reconcileCloudSyncInternal(passphrase, inspection !== null),
        );
      }));
    // An automatic sync may have found nothing to do, or have begun before the user's last change.
    if (result && !(await requireConfig()).localDirty) return result;
  }
}

/**
 * Null when it isn't its turn: it never waits behind other work, nor while the user has to choose between records. What he
 * has begun and not decided, such as replacing the cloud, keeps no change back.
 */
export async function autoSyncCloud(): Promise<SyncReconcileResult | null> {
  // An operation would clear what tells why sync is locked.
  const isLocked = !(await findPassphrase().catch(() => 'unreadable'));
  if (isLocked || isSyncOperationPending() || getCloudSyncStatus().mergeConflicts) return null;
  return shareReconcile(() => enqueueSyncOperation('checking', false, syncAutomatically));
}

/** Looks at what the cloud holds. Unless forced, a recent look will do. */
export function inspectCloudSync(force = false): Promise<SyncEnvelope | null> {
  inflightInspect ??= inspect(force).finally(() => {
    inflightInspect = null;
  });
  return inflightInspect;
}

async function syncAutomatically(): Promise<SyncReconcileResult | null> {
  const plan = await getCloudSyncPlan();
  if (!plan?.autoSyncEnabled) return null;
  await requireSyncAccess(plan);
  const passphrase = await findPassphrase();
  if (!passphrase) return null;
  setCloudSyncSessionPassphrase(passphrase);
  return reconcileCloudSyncInternal(passphrase);
}

const findPassphrase = async (): Promise<string | null> =>
  getCloudSyncSessionPassphrase() || (await getRememberedSyncPassphrase());

function shareReconcile(
  start: () => Promise<SyncReconcileResult | null>,
): Promise<SyncReconcileResult | null> {
  sharedReconcile ??= start().finally(() => {
    sharedReconcile = null;
  });
  return sharedReconcile;
}

async function inspect(force: boolean): Promise<SyncEnvelope | null> {
  const isBusy = isSyncOperationPending();
  if (isBusy) await whenOperationsEnd();
  const { error, config, remote, checkedAt = 0 } = getCloudSyncStatus();
  if (isBusy && error) throw AppError.fromMessage(error);
  const isFresh = config !== undefined && remote !== undefined && Math.abs(Date.now() - checkedAt) < freshMs;
  if (isFresh && (isBusy || !force)) return remote;
  return enqueueSyncOperation('checking', true, async () => {
    const current = await requireConfig();
    const envelope = await readRemote(current, force);
    observeRemote(current, envelope);
    if (envelope && current.passphraseCheck === '') throw passphraseChanged(envelope);
    // Whoever looks at questions gets the latest ones, or none any more.
    if (getCloudSyncStatus().mergeConflicts) {
      await reconcileCloudSyncInternal(getCloudSyncSessionPassphrase(), true);
      updateCloudSyncStatus(nothingToDecide);
    }
    return envelope;
  });
}

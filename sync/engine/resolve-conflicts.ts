import { AppError } from '#core/errors/app-error.ts';
import type { SyncResolutions } from '#sync/remote/sync-rules.ts';
import { observeRemote } from './cloud-sync-status.ts';
import { mergeCloudSyncInternal } from './merge-libraries.ts';
import { enqueueSyncOperation } from './operation-queue.ts';
import { reconcileCloudSyncInternal, repeatAfterRaces, type SyncReconcileResult } from './reconcile.ts';
import { relate } from './relate.ts';
import { readRemote } from './remote-cache.ts';
import { requireConfig } from './require-config.ts';
import { verifyPassphrase } from './verify-passphrase.ts';

/** Merges with the user's answers, if they still are about what both sides hold. */
export const resolveCloudSyncConflicts = (
  passphrase: string,
  mergeToken: string | undefined,
  resolutions: SyncResolutions,
): Promise<SyncReconcileResult> =>
  enqueueSyncOperation('checking', false, async () => {
    if (!mergeToken || Object.keys(resolutions).length === 0) {
      throw new AppError('sync:settings.merge.chooseAll');
    }
    // Where another device was faster, the user gets the latest conflicts.
    return repeatAfterRaces(async () => {
      const requested = await requireConfig();
      const remote = await readRemote(requested, true);
      observeRemote(requested, remote);
      const config = await verifyPassphrase(requested, passphrase, remote);
      // Nobody disagrees any more.
      if (!remote) return reconcileCloudSyncInternal(passphrase);
      const relation = await relate(config, remote, passphrase);
      const merged = await mergeCloudSyncInternal(passphrase, relation, remote, mergeToken, resolutions);
      return { action: 'download', ...merged };
    });
  });

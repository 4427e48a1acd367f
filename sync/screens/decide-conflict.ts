import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { getCloudSyncStatus } from '#sync/engine/cloud-sync-status.ts';
import { SyncConflictError } from '#sync/engine/sync-conflict-errors.ts';
import { matchesEnvelopeSignature } from '#sync/remote/sync-envelope-format.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';
import { formatSyncTime } from './status/format-sync-time.ts';

/** Which side replaces the other. */
export interface ConflictDecision {
  action: 'upload' | 'download';
  /** Of the cloud that the user has decided about; null: an empty one. */
  expectedRemoteSignature: string | null | undefined;
}

/**
 * Does the work, and asks the user when local and cloud data can't be joined: the work is then done again with the
 * answer. Without one, the conflict is thrown. So it is where single records can be chosen from: the sync screen lists them.
 */
export async function withConflictDecision<Result>(
  work: (decision?: ConflictDecision) => Promise<Result>,
): Promise<Result> {
  let decision: ConflictDecision | undefined;
  for (;;) {
    try {
      return await work(decision);
    } catch (error) {
      if (!(error instanceof SyncConflictError) || error.isRace || isMergeConflict(error)) throw error;
      const next = await askWhichToKeep(error);
      if (!next) throw error;
      decision = next;
    }
  }
}

/** It stands in the status, record by record. */
export const isMergeConflict = (error: unknown): boolean =>
  error instanceof SyncConflictError && getCloudSyncStatus().mergeConflicts !== undefined;

/** An empty cloud has nothing to restore: the local data goes up instead. */
export const confirmDownload = (isCloudEmpty: boolean): Promise<boolean> =>
  isCloudEmpty
    ? confirmAction({
        title: i18n.t('sync:settings.emptyCloudUploadTitle'),
        message: i18n.t('sync:settings.emptyCloudUploadDescription'),
        confirmLabel: i18n.t('sync:settings.emptyCloudUploadAction'),
        isDestructive: false,
      })
    : confirmAction({
        title: i18n.t('sync:settings.downloadConfirmTitle'),
        message: i18n.t('sync:settings.downloadConfirmDescription'),
        confirmLabel: i18n.t('sync:settings.downloadReplace'),
      });

export const confirmOverwrite = (): Promise<boolean> =>
  confirmAction({
    title: i18n.t('sync:settings.uploadConfirmTitle'),
    message: i18n.t('sync:settings.uploadConfirmDescription'),
    confirmLabel: i18n.t('sync:settings.uploadReplace'),
  });

async function askWhichToKeep(conflict: SyncConflictError): Promise<ConflictDecision | null> {
  const { remoteVersion, localVersion, remoteSignature } = conflict;
  const { remote } = getCloudSyncStatus();
  const isSeen = remote && remoteSignature && matchesEnvelopeSignature(remoteSignature, remote);
  // A version alone doesn't tell whose data it is.
  const writer = isSeen ? ` · ${remote.device} · ${formatSyncTime(remote.updatedAt)}` : '';
  const choice = await platform().alerts.show({
    title: i18n.t('sync:settings.conflictTitle'),
    message: i18n.t('sync:settings.conflictDescription', {
      message: translateError(conflict),
      remote: `${remoteVersion}${writer}`,
      local: localVersion,
    }),
    buttons: [
      { id: 'cancel', label: i18n.t('common:actions.cancel'), role: 'cancel' },
      { id: 'download', label: i18n.t('sync:settings.keepCloud'), role: 'default' },
      { id: 'upload', label: i18n.t('sync:settings.keepLocal'), role: 'destructive' },
    ],
    dismissible: false,
  });
  if (choice !== 'download' && choice !== 'upload') return null;
  const isCloudEmpty = remoteSignature === null;
  const isSure =
    choice === 'download' ? await confirmDownload(isCloudEmpty) : isCloudEmpty || (await confirmOverwrite());
  if (!isSure) return null;
  return { action: choice, expectedRemoteSignature: remoteSignature };
}

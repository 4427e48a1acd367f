import { NotesOfKind } from '#core/page-notes.ts';
import {
  type CloudSyncStatus,
  getCloudSyncStatus,
  subscribeCloudSyncStatus,
  updateCloudSyncStatus,
} from './engine/cloud-sync-status.ts';

type Conflict = Pick<CloudSyncStatus, 'error' | 'conflict' | 'mergeConflicts' | 'mergeToken'>;

const notes = new NotesOfKind<Conflict>('sync-conflict');
const id = 'open';

/** Whoever puts off a decision about sync finds it again on the next page, where sync waits for it too. */
export async function keepSyncConflict(): Promise<void> {
  const [note] = await notes.read();
  if (note && getCloudSyncStatus().phase === 'idle') updateCloudSyncStatus(note[1]);
  let isNoted = note !== undefined;
  subscribeCloudSyncStatus(() => {
    const { phase, error, conflict, mergeConflicts, mergeToken } = getCloudSyncStatus();
    if (phase !== 'idle') return;
    if (conflict) notes.write(id, { error, conflict, mergeConflicts, mergeToken });
    else if (isNoted) notes.forget(id);
    isNoted = conflict;
  });
}

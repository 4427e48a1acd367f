/*
 * Runs the real queue against the status store it shares with every operation, checking order,
 * reported phases and how long a conflict survives. The tests build on state left by earlier
 * calls, so the order of steps inside them matters.
 */
import { beforeAll, expect, test } from 'vitest';
import { i18n } from '#core/localization/i18n.ts';
import { getCloudSyncStatus, subscribeCloudSyncStatus, updateCloudSyncStatus } from './cloud-sync-status.ts';
import { enqueueSyncOperation } from './operation-queue.ts';
import { InitialSyncConflictError, SyncConflictError } from './sync-conflict-errors.ts';

beforeAll(() => i18n.changeLanguage('en-US'));

test('operations run one after another and show what they do', async () => {
  const phases: string[] = [];
  const stop = subscribeCloudSyncStatus(() => {
    const { phase } = getCloudSyncStatus();
    // An update that leaves the phase alone, such as the error report, adds no entry.
    if (phases.at(-1) !== phase) phases.push(phase);
  });
  const first = enqueueSyncOperation('checking', false, async () => {
    updateCloudSyncStatus({ phase: 'uploading' });
    throw new Error('no way');
  });
  // Queued before the first fails, yet reads null because its own start clears that error.
  const second = enqueueSyncOperation('saving', false, async () => getCloudSyncStatus().error);
  await expect(first).rejects.toThrow('no way');
  expect(await second).toBeNull();
  stop();
  // The first failure leaves one operation pending, hence the second 'waiting'; the count then
  // reaches 0, giving 'idle'.
  expect(phases).toEqual(['waiting', 'checking', 'uploading', 'waiting', 'saving', 'idle']);
});

test('a conflict stands until an operation settles it', async () => {
  const fail = (keeps: boolean, error: Error) =>
    enqueueSyncOperation('checking', keeps, () => Promise.reject(error)).catch(() => getCloudSyncStatus());
  expect(await fail(false, new InitialSyncConflictError(2))).toMatchObject({
    conflict: true,
    error: 'Both local and cloud sync data already exist. Choose whether to keep local or cloud data.',
  });
  updateCloudSyncStatus({ mergeToken: 'token' });
  await enqueueSyncOperation('saving', true, async () => {});
  expect(getCloudSyncStatus()).toMatchObject({ conflict: true, mergeToken: 'token' });
  // A plain error raises no conflict itself; the flag was read before the work ran and is written
  // back.
  expect(await fail(true, new Error('offline'))).toMatchObject({ conflict: true });
  await enqueueSyncOperation('checking', false, async () => {});
  expect(getCloudSyncStatus()).toMatchObject({ conflict: false, error: null, mergeToken: undefined });
  // The next sync may well succeed: there is nothing to decide.
  const race = new SyncConflictError(2, 1, null, undefined, true);
  expect(await fail(false, race)).toMatchObject({ conflict: false });
});

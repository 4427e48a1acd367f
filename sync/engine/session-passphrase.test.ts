import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  getRememberedSyncPassphrase,
  rememberSyncPassphrase,
} from '#core/cloud-sync/cloud-sync-config-store.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import {
  clearCloudSyncSessionPassphrase,
  getCloudSyncSessionPassphrase,
  lockSync,
  unlockWithRemembered,
} from './session-passphrase.ts';

let host: TestDatabase;
beforeAll(async () => {
  host = await startTestDatabase();
});
afterAll(() => host.remove());

test('a lock holds, however close before or after it a screen reads the remembered password', async () => {
  const steps = async (count: number) => {
    for (let step = 0; step < count; step++) await Promise.resolve();
  };
  for (let ahead = -40; ahead <= 40; ahead++) {
    clearCloudSyncSessionPassphrase();
    await rememberSyncPassphrase('pw');
    const opening = steps(-ahead).then(unlockWithRemembered);
    const locking = steps(ahead).then(lockSync);
    await Promise.all([opening, locking]);
    expect([ahead, getCloudSyncSessionPassphrase()]).toEqual([ahead, '']);
    expect(await getRememberedSyncPassphrase()).toBeNull();
  }
  await rememberSyncPassphrase('pw');
  await unlockWithRemembered();
  expect(getCloudSyncSessionPassphrase()).toBe('pw');
});

import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { startSyncDevice } from '#lab/sync-devices.ts';
import { startSyncPlaces } from '#lab/sync-places.ts';
import { createHostCore } from './create-host-core.ts';
import { runBackgroundTasks } from './run-background-tasks.ts';

test('what was changed before the page was closed reaches the cloud without it', async () => {
  const dataFolder = await mkdtemp(join(tmpdir(), 'background.'));
  const places = await startSyncPlaces(null);
  const config = await places.open('github', 'background');
  const page = await startSyncDevice(dataFolder);
  const request = { config: { ...config, ownerAccountId: 'local' }, passphrase: 'pw', remember: true };
  await page.call('#sync/engine/save-configuration.ts', 'saveSyncConfiguration', request);
  await page.call('#sync/schedule/background-sync.ts', 'updateCloudSyncBackgroundTask');
  await page.call('#core/hosts/host-store.host.ts', 'saveHost', {
    name: 'a',
    address: 'a',
    port: 22,
    authMode: 'manual',
  });
  await page.kill();

  const core = await createHostCore({ dataFolder });
  let hasPage = true;
  const stop = runBackgroundTasks(core, () => hasPage, 20);
  const versionInCloud = async () => {
    const text = await core.services.VelmoraSSH.downloadSyncProviderEnvelope(JSON.stringify(config));
    return (JSON.parse(text) as SyncEnvelope).version;
  };
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(await versionInCloud()).toBe(1);
  hasPage = false;
  await vi.waitFor(async () => expect(await versionInCloud()).toBe(2), { timeout: 10_000 });
  stop();
  await core.close();
  await places.close();
  await rm(dataFolder, { recursive: true });
});

import { spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import type { Database } from '#contract/platform/database.ts';
import { getCredentialSecrets } from '#core/credentials/credential-store.host.ts';
import { replaceCredentials } from '#core/credentials/synced-credentials.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { getHostSecrets } from '#core/hosts/host-store.host.ts';
import { replaceHosts } from '#core/hosts/synced-hosts.ts';
import { startTestDatabase } from '#host/database/test-database.ts';
import { exampleCredentials, exampleHosts } from '#lab/example-library.ts';
import { subscribeCloudSyncConfigChanges } from './cloud-sync-changes.ts';
import { commitCloudSyncData, getCloudSyncConfig, saveCloudSyncConfig } from './cloud-sync-config-store.ts';
import { createDefaultCloudSyncConfig } from './cloud-sync-defaults.ts';

const dyingProcess = fileURLToPath(new URL('../../lab/die-while-replacing.ts', import.meta.url));

async function everythingIn(database: Database) {
  const tables = await database.all<{ name: string }>(`SELECT name FROM sqlite_schema WHERE type = 'table'`);
  return Promise.all(tables.map(({ name }) => database.all(`SELECT * FROM ${name}`)));
}

test('synced data replaces a large library as a whole, or leaves all of it', async () => {
  const host = await startTestDatabase();
  try {
    const database = await openVelmoraDatabase();
    await saveCloudSyncConfig(createDefaultCloudSyncConfig('me', ''));
    const credentials = exampleCredentials(300);
    await commitCloudSyncData(
      (config) => ({ ...config, lastSyncVersion: 1 }),
      async (handle) => {
        await replaceCredentials(handle, credentials);
        await replaceHosts(handle, exampleHosts(2000, credentials));
      },
    );
    const before = await everythingIn(database);

    let changes = 0;
    subscribeCloudSyncConfigChanges(() => changes++);
    const failing = commitCloudSyncData(
      (config) => ({ ...config, lastSyncVersion: 2 }),
      async (handle) => {
        await replaceCredentials(handle, []);
        await replaceHosts(handle, exampleHosts(2000));
        throw new Error('no space left');
      },
    );
    await expect(failing).rejects.toThrow('no space left');
    expect(changes).toBe(0);
    expect(await everythingIn(database)).toEqual(before);

    const { signal, stderr } = spawnSync(process.execPath, [dyingProcess, host.folder], { encoding: 'utf8' });
    expect([signal, stderr]).toEqual(['SIGKILL', '']);
    expect(await everythingIn(database)).toEqual(before);
    expect((await getCloudSyncConfig())?.lastSyncVersion).toBe(1);
    expect(await getHostSecrets('host-1799')).toEqual({ password: 'password 1799' });
    expect(await getCredentialSecrets('credential-299')).toEqual({
      privateKey: credentials[299]?.privateKey,
    });
  } finally {
    await host.remove();
  }
});

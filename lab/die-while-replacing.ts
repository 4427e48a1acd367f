// A process of its own for a test: replaces the library in the given folder by another, and is killed half way.

import { commitCloudSyncData } from '#core/cloud-sync/cloud-sync-config-store.ts';
import { replaceCredentials } from '#core/credentials/synced-credentials.ts';
import { replaceHosts } from '#core/hosts/synced-hosts.ts';
import { startTestDatabase } from '#host/database/test-database.ts';
import { exampleCredentials, exampleHosts } from './example-library.ts';

await startTestDatabase(process.argv[2]);
await commitCloudSyncData(
  (config) => ({ ...config, lastSyncVersion: 2 }),
  async (handle) => {
    await replaceCredentials(handle, exampleCredentials(10));
    await replaceHosts(handle, exampleHosts(1000));
    process.kill(process.pid, 'SIGKILL');
  },
);

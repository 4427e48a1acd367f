import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { WebSocketServer } from 'ws';
import { commitCloudSyncData, saveCloudSyncConfig } from '../core/cloud-sync/cloud-sync-config-store.ts';
import { createDefaultCloudSyncConfig } from '../core/cloud-sync/cloud-sync-defaults.ts';
import { replaceCredentials } from '../core/credentials/synced-credentials.ts';
import { listHosts, saveHost } from '../core/hosts/host-store.ts';
import { replaceHosts } from '../core/hosts/synced-hosts.ts';
import { createHostCore } from '../host/create-host-core.ts';
import { createLinkServer } from '../host/link-server.ts';
import { exampleCredentials, exampleHosts } from '../lab/example-library.ts';
import { createPlatform } from '../platform/host-platform.ts';
import { connectToHost } from '../platform/link/connect-to-host.ts';
import { withoutPage } from '../platform/no-page.ts';
import { installPlatform } from '../platform/platform.ts';

/** Milliseconds, medians; over the link, as a page has them. Sync is configured, with data of a usual size. */
export interface LibraryTimes {
  replaceAll: number;
  listHosts: number;
  saveHost: number;
}

export async function measureLibrary(hostCount = 5000): Promise<LibraryTimes> {
  const folder = await mkdtemp(join(tmpdir(), 'velmora-bench-'));
  const core = await createHostCore({ dataFolder: folder });
  const link = createLinkServer(core);
  const sockets = new WebSocketServer({ host: '127.0.0.1', port: 0 }).on('connection', link.accept);
  await once(sockets, 'listening');
  const page = await connectToHost({ url: `ws://127.0.0.1:${(sockets.address() as AddressInfo).port}` });
  try {
    installPlatform(createPlatform(page, withoutPage()));
    await saveCloudSyncConfig({
      ...createDefaultCloudSyncConfig('me', ''),
      lastSyncData: 'x'.repeat(hostCount * 400),
    });
    const credentials = exampleCredentials(300);
    const replace = () =>
      commitCloudSyncData(
        (config) => config,
        async (handle) => {
          await replaceCredentials(handle, credentials);
          await replaceHosts(handle, exampleHosts(hostCount, credentials));
        },
      );
    return {
      replaceAll: await median(3, replace),
      listHosts: await median(15, listHosts),
      saveHost: await median(101, (index) =>
        saveHost({
          id: `host-${index}`,
          name: `saved ${index}`,
          address: 'a',
          port: 22,
          authMode: 'manual',
          password: 'pw',
        }),
      ),
    };
  } finally {
    page.close();
    await link.close();
    sockets.close();
    await core.close();
    await rm(folder, { recursive: true });
  }
}

async function median(times: number, work: (index: number) => Promise<unknown>): Promise<number> {
  const durations: number[] = [];
  for (let index = 0; index < times; index++) {
    const start = performance.now();
    await work(index);
    durations.push(performance.now() - start);
  }
  return durations.sort((first, second) => first - second)[times >> 1] ?? 0;
}

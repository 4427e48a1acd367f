/*
 * Times listing and saving hosts in a large library, with calls that travel over a real link to a
 * host in this process. The library and a sync configuration are written directly, then the hosted
 * calls are warmed up and measured. The order matters: the replacement that is timed first also
 * leaves the hosts that the later steps work on.
 */
import { commitCloudSyncData, saveCloudSyncConfig } from '#core/cloud-sync/cloud-sync-config-store.ts';
import { createDefaultCloudSyncConfig } from '#core/cloud-sync/cloud-sync-defaults.ts';
import { replaceCredentials } from '#core/credentials/synced-credentials.ts';
import { replaceHosts } from '#core/hosts/synced-hosts.ts';
import { exampleCredentials, exampleHosts } from '#lab/example-library.ts';
import { hostedCall, sendHostedCallsTo } from '#platform/hosted-call.ts';
import { openLinkedHost } from './linked-host.ts';
import { median, type Row } from './row.ts';

// As the page's build has them.
const listHosts = hostedCall('core/hosts/host-store.host.ts', 'listHosts');
const saveHost = hostedCall('core/hosts/host-store.host.ts', 'saveHost');

export async function rows(): Promise<Row[]> {
  const times = await measureLibrary();
  const row = (what: string, ours: number, limit: number): Row => ({
    what,
    ours,
    yardstick: limit,
    unit: 'ms',
    bar: 1,
    better: 'lower',
  });
  return [row('List 5,000 hosts', times.listHosts, 60), row('Save a host among 5,000', times.saveHost, 10)];
}

/** Milliseconds, medians; over the link, as a page has them. Sync is configured, with data of a usual size. */
export interface LibraryTimes {
  replaceAll: number;
  listHosts: number;
  saveHost: number;
}

async function measureLibrary(hostCount = 5000): Promise<LibraryTimes> {
  const host = await openLinkedHost();
  // Has to come before the first hosted call, which goes over this connection.
  sendHostedCallsTo(host.connection);
  try {
    // For 5,000 hosts the earlier sync data is 2,000,000 characters long.
    await saveCloudSyncConfig({
      ...createDefaultCloudSyncConfig('me', ''),
      lastSyncData: 'x'.repeat(hostCount * 400),
    });
    const credentials = exampleCredentials(300);
    // Credentials and hosts are replaced in one commit, through the same handle, and the
    // configuration is handed back unchanged.
    const replace = () =>
      commitCloudSyncData(
        (config) => config,
        async (handle) => {
          await replaceCredentials(handle, credentials);
          await replaceHosts(handle, exampleHosts(hostCount, credentials));
        },
      );
    const replaceAll = await medianTime(3, replace);
    // Until then the engine still compiles what they run.
    await medianTime(100, listHosts);
    // The properties are evaluated from top to bottom, so the list is timed before any save
    // touches the library. The saves use the ids host-0 to host-100.
    return {
      replaceAll,
      listHosts: await medianTime(15, listHosts),
      saveHost: await medianTime(101, (index) =>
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
    await host.close();
  }
}

/**
 * Runs the work one call after another, never at once, so no duration includes waiting for another
 * call. The index lets each call have its own data.
 */
async function medianTime(times: number, work: (index: number) => Promise<unknown>): Promise<number> {
  const durations: number[] = [];
  for (let index = 0; index < times; index++) {
    const start = performance.now();
    await work(index);
    durations.push(performance.now() - start);
  }
  return median(durations);
}

import type { DatabaseHandle } from '#contract/platform/database.ts';
import { deleteAllSecrets, hostSecrets, writeSecrets } from '#core/database/record-secrets.ts';
import type { HostSecrets } from './host.ts';
import { type StoredHost, writeStoredHost } from './host-records.ts';

/** As a host travels inside the encrypted sync data: with its secrets in clear. */
export type SyncedHost = StoredHost & HostSecrets;

export function splitSyncedHostSecrets(synced: SyncedHost): { host: StoredHost; secrets: HostSecrets } {
  const { password, proxyPassword, otpSecret, ...host } = synced;
  return { host, secrets: { password, proxyPassword, otpSecret } };
}

/** Part of the transaction that applies synced data. The caller migrates the proxies inside the hosts next. */
export async function replaceHosts(handle: DatabaseHandle, hosts: SyncedHost[]): Promise<void> {
  await deleteAllSecrets(handle, hostSecrets);
  await handle.run('DELETE FROM hosts');
  // Sent together: thousands of answers one after another would take seconds.
  await Promise.all(
    hosts.map(async (synced) => {
      const { host, secrets } = splitSyncedHostSecrets(synced);
      await writeStoredHost(handle, host);
      if (Object.values(secrets).some(Boolean)) {
        await writeSecrets(handle, hostSecrets, host.id, secrets, host.updatedAt);
      }
    }),
  );
}

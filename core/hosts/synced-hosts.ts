import type { DatabaseHandle } from '#contract/platform/database.ts';
import { hostSecrets, type Secrets } from '#core/database/record-secrets.ts';
import { replaceSecretRecords } from '#core/database/replace-records.ts';
import type { HostSecrets } from './host.ts';
import { type StoredHost, writeStoredHost } from './host-records.ts';

/** As a host travels inside the encrypted sync data: with its secrets in clear. */
export type SyncedHost = StoredHost & HostSecrets;

function splitSyncedHostSecrets(synced: SyncedHost): { host: StoredHost; secrets: HostSecrets } {
  const { password, proxyPassword, otpSecret, ...host } = synced;
  return { host, secrets: { password, proxyPassword, otpSecret } };
}

/** Part of the transaction that applies synced data. The caller migrates the proxies inside the hosts next. */
export const replaceHosts = (handle: DatabaseHandle, hosts: SyncedHost[]): Promise<void> =>
  replaceSecretRecords(
    handle,
    'hosts',
    hostSecrets,
    hosts.map((synced) => {
      const { host: record, secrets } = splitSyncedHostSecrets(synced);
      return { record, secrets: secrets as Secrets<keyof HostSecrets> };
    }),
    writeStoredHost,
    'those with secrets',
  );

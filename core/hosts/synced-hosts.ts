import type { DatabaseHandle } from '#contract/platform/database.ts';
import { hostSecrets, type Secrets } from '#core/database/record-secrets.ts';
import { replaceSecretRecords } from '#core/database/replace-records.ts';
import type { HostSecrets } from './host.ts';
import { type StoredHost, writeStoredHost } from './host-records.ts';
import { privateTexts } from './private-settings.ts';

/** As a host travels inside the encrypted sync data: with its secrets in clear. */
export type SyncedHost = StoredHost & HostSecrets;

/** What the host's secrets hold, and the record that is stored beside them. */
export function splitSyncedHost({ password, proxyPassword, otpSecret, ...record }: SyncedHost) {
  const texts = privateTexts(record);
  // An empty one stays, in whatever way another client has written it.
  if (texts.startupCommand) delete record.startupCommand;
  if (texts.environment) delete record.environment;
  const secrets = { password, proxyPassword, otpSecret, ...texts };
  return { record, secrets: secrets as Secrets<(typeof hostSecrets.fields)[number]> };
}

/** Part of the transaction that applies synced data. The caller migrates the proxies inside the hosts next. */
export const replaceHosts = (handle: DatabaseHandle, hosts: SyncedHost[]): Promise<void> =>
  replaceSecretRecords(
    handle,
    'hosts',
    hostSecrets,
    hosts.map(splitSyncedHost),
    writeStoredHost,
    'those with secrets',
  );

import type { DatabaseHandle } from '#contract/platform/database.ts';
import { decodePlaintextSecret } from '#core/database/plaintext-secret.ts';
import { asPlainRecord, isPlainRecord } from '#core/plain-record.ts';

/** What of each provider's settings is stored apart. In the record these fields are empty. */
export const syncSecretFields = {
  github: ['token', 'proxyPassword'],
  git: ['password', 'proxyPassword'],
  webdav: ['password'],
  s3: ['secretAccessKey'],
  ftp: ['password'],
  sftp: ['password', 'privateKey', 'passphrase'],
} as const;

type Settings = Record<string, unknown>;

/** Rejects when one can't be read. Earlier versions kept them in the record, in clear. */
export const readSyncSecrets = (handle: DatabaseHandle, config: Settings): Promise<Settings> =>
  mapSecrets(
    config,
    async (value, name) => decodePlaintextSecret(value) ?? (await handle.secrets.read(name)) ?? '',
  );

/** Resolves to the settings without them. */
export const writeSyncSecrets = (handle: DatabaseHandle, config: Settings): Promise<Settings> =>
  mapSecrets(config, async (value, name) => {
    await (value ? handle.secrets.write(name, String(value)) : handle.secrets.delete(name));
    return '';
  });

/** Moves those in clear, and empties their fields in the given settings. */
export async function sealSyncSecrets(handle: DatabaseHandle, config: Settings): Promise<void> {
  for (const [provider, fields] of Object.entries(syncSecretFields)) {
    const settings = config[provider];
    if (!isPlainRecord(settings)) continue;
    for (const field of fields) {
      const secret = decodePlaintextSecret(settings[field]);
      if (secret === undefined) continue;
      await handle.secrets.write(secretName(provider, field), secret);
      settings[field] = '';
    }
  }
}

export const deleteSyncSecrets = (handle: DatabaseHandle): Promise<Settings> => writeSyncSecrets(handle, {});

async function mapSecrets(
  config: Settings,
  change: (value: unknown, name: string) => Promise<unknown>,
): Promise<Settings> {
  const providers = Object.entries(syncSecretFields).map(async ([provider, fields]) => {
    const settings = asPlainRecord(config[provider]);
    const secrets = fields.map(async (field) => [
      field,
      await change(settings[field], secretName(provider, field)),
    ]);
    return [provider, { ...settings, ...Object.fromEntries(await Promise.all(secrets)) }];
  });
  return { ...config, ...Object.fromEntries(await Promise.all(providers)) };
}

const secretName = (provider: string, field: string): string => `cloud_sync/${provider}/${field}`;

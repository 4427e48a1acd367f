import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';

const defaultGitHubDirectory = 'velmora';
export const defaultGitDirectory = 'velmora';
export const defaultS3Directory = 'velmora';
export const defaultWebDAVDirectory = '/velmora';
/** For FTP and SFTP. */
export const defaultRemoteSyncDirectory = '/velmora';

const defaultAutoSyncIntervalSeconds = 30;
export const minAutoSyncIntervalSeconds = 10;
export const maxAutoSyncIntervalSeconds = 3600;

export function createDefaultCloudSyncConfig(
  ownerAccountId: string,
  ownerAccountMail: string,
): CloudSyncConfig {
  const noProxy = { proxyEnabled: false, proxyUrl: '', proxyUsername: '', proxyPassword: '' };
  const remote = { host: '', username: '', password: '', dir: defaultRemoteSyncDirectory };
  return {
    ownerAccountId,
    ownerAccountMail,
    provider: 'official',
    github: { repository: '', branch: '', dir: defaultGitHubDirectory, token: '', ...noProxy },
    git: { remoteUrl: '', branch: '', dir: defaultGitDirectory, username: '', password: '', ...noProxy },
    webdav: { url: '', username: '', password: '', dir: defaultWebDAVDirectory },
    s3: {
      endpoint: '',
      region: '',
      bucket: '',
      dir: defaultS3Directory,
      accessKeyId: '',
      secretAccessKey: '',
      usePathStyle: false,
    },
    icloud: { directoryId: '', displayName: '' },
    localFolder: { root: '', directoryId: '', displayName: '' },
    ftp: { ...remote, port: 21 },
    sftp: { ...remote, port: 22, authType: 'password', privateKey: '', passphrase: '' },
    autoSyncEnabled: true,
    autoSyncIntervalSeconds: defaultAutoSyncIntervalSeconds,
    lastSyncVersion: 0,
    localDirty: false,
    localRevision: 0,
  };
}

export function normalizeAutoSyncIntervalSeconds(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0) {
    return defaultAutoSyncIntervalSeconds;
  }
  return Math.min(maxAutoSyncIntervalSeconds, Math.max(minAutoSyncIntervalSeconds, Math.round(value)));
}

import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import { createDefaultCloudSyncConfig } from '#core/cloud-sync/cloud-sync-defaults.ts';
import { AppError } from '#core/errors/app-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { TextKey } from '#core/localization/text-key.ts';

const syncDataFileName = 'sync.dat';

/** "" is the root. */
const normalizeRelativeSyncDirectory = (directory: string): string =>
  cleanPath(directory, 'errors:sync.syncPath');

/** "/" is the root. */
const normalizeRemoteSyncDirectory = (directory: string): string =>
  `/${cleanPath(directory, 'errors:sync.syncPath')}`;

/** To S3 a slash in front is a part of the name. */
export function normalizeS3SyncDirectory(prefix: string): string {
  const path = cleanPath(prefix, 'errors:sync.objectPrefix');
  return /^[/\\]/.test(prefix.trim()) ? `/${path}` : path;
}

/** An empty key is the data file. */
export function syncObjectPath(directory: string, key: string, kind: 'remote' | 's3' | 'relative'): string {
  const normalize = {
    remote: normalizeRemoteSyncDirectory,
    s3: normalizeS3SyncDirectory,
    relative: normalizeRelativeSyncDirectory,
  }[kind];
  const folder = normalize(directory);
  const name = key === '' ? syncDataFileName : cleanPath(key, 'errors:sync.objectPath');
  if (!name) throw new AppError('errors:sync.objectPathEmpty');
  return folder === '' || folder === '/' ? folder + name : `${folder}/${name}`;
}

export function normalizeCloudSyncLocation(config: CloudSyncConfig): CloudSyncConfig {
  const { provider } = config;
  switch (provider) {
    case 'github':
      return { ...config, github: withDirectory(config.github, normalizeRelativeSyncDirectory) };
    case 'git':
      return { ...config, git: withDirectory(config.git, normalizeRelativeSyncDirectory) };
    case 'webdav':
      return { ...config, webdav: withDirectory(config.webdav, normalizeRemoteSyncDirectory) };
    case 's3':
      return { ...config, s3: withDirectory(config.s3, normalizeS3SyncDirectory) };
    case 'ftp':
      return { ...config, ftp: withDirectory(config.ftp, normalizeRemoteSyncDirectory) };
    case 'sftp':
      return { ...config, sftp: withDirectory(config.sftp, normalizeRemoteSyncDirectory) };
    default:
      return config;
  }
}

/** Whether both lead to the same snapshot. How they get there may differ. */
export function hasSameSyncTarget(first: CloudSyncConfig, second: CloudSyncConfig): boolean {
  return first.provider === second.provider && isSameList(targetOf(first), targetOf(second));
}

/** The settings and secrets of places that are not in use aren't kept. */
export function retainOnlyActiveProvider(config: CloudSyncConfig): CloudSyncConfig {
  const defaults = createDefaultCloudSyncConfig(config.ownerAccountId, config.ownerAccountMail);
  const { github, git, webdav, s3, icloud, localFolder, ftp, sftp } = defaults;
  const block = config.provider === 'local_folder' ? 'localFolder' : config.provider;
  const own = block === 'official' ? {} : { [block]: config[block] };
  return { ...config, github, git, webdav, s3, icloud, localFolder, ftp, sftp, ...own };
}

/** The fields that decide, the directory last: it is read only when the others are the same. */
function* targetOf(config: CloudSyncConfig): Generator<unknown> {
  const { github, git, webdav, s3, icloud, localFolder } = config;
  switch (config.provider) {
    case 'official':
      return yield config.officialScope;
    case 'github':
      yield* [github.repository.trim(), github.branch.trim()];
      return yield normalizeRelativeSyncDirectory(github.dir);
    case 'git':
      yield* [git.remoteUrl.trim(), git.branch.trim(), git.username.trim()];
      return yield normalizeRelativeSyncDirectory(git.dir);
    case 'webdav':
      yield* [webdav.url.trim(), webdav.username];
      return yield normalizeRemoteSyncDirectory(webdav.dir);
    case 's3':
      yield* [s3.endpoint.trim(), s3.bucket, s3.accessKeyId];
      return yield normalizeS3SyncDirectory(s3.dir);
    case 'icloud':
      return yield icloud.directoryId;
    case 'local_folder':
      return yield* [localFolder.root, localFolder.directoryId];
    case 'ftp':
    case 'sftp': {
      const { host, port, username, dir } = config[config.provider];
      yield* [host.trim(), port, username];
      return yield normalizeRemoteSyncDirectory(dir);
    }
  }
}

function isSameList(first: Generator<unknown>, second: Generator<unknown>): boolean {
  for (;;) {
    const [one, other] = [first.next(), second.next()];
    if (one.done || other.done) return Boolean(one.done && other.done);
    if (one.value !== other.value) return false;
  }
}

const withDirectory = <Settings extends { dir: string }>(
  settings: Settings,
  normalize: (directory: string) => string,
): Settings => ({ ...settings, dir: normalize(settings.dir) });

function cleanPath(path: string, label: TextKey): string {
  const parts = path.trim().replaceAll('\\', '/').split('/');
  if (parts.includes('..')) throw new AppError('errors:sync.parentSegment', { label: i18n.t(label) });
  return parts.filter((part) => part !== '' && part !== '.').join('/');
}

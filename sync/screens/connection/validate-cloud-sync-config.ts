import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import { AppError } from '#core/errors/app-error.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import { normalizeCloudSyncLocation } from '#sync/remote/sync-target.ts';

type Complaint = Extract<TextKey, `sync:settings.validation.${string}`>;

/** Throws what the user has to enter first; else resolves to the configuration with its directory tidied. */
export function validateCloudSyncConfig(config: CloudSyncConfig): CloudSyncConfig {
  const complaint = findComplaint(config);
  if (complaint) throw new AppError(complaint);
  return normalizeCloudSyncLocation(config);
}

/** Passwords may be made of blanks; nothing else may. */
function findComplaint(config: CloudSyncConfig): Complaint | null {
  const { github, git, webdav, s3, ftp, sftp } = config;
  switch (config.provider) {
    case 'github':
      if (isBlank(github.repository, github.token)) return 'sync:settings.validation.githubRequired';
      if (github.proxyEnabled && isBlank(github.proxyUrl)) {
        return 'sync:settings.validation.githubProxyRequired';
      }
      return null;
    case 'git':
      if (!/^https:\/\//i.test(git.remoteUrl.trim())) return 'sync:settings.validation.gitHttps';
      if (isBlank(git.username) || !git.password) return 'sync:settings.validation.gitCredentials';
      if (git.proxyEnabled && isBlank(git.proxyUrl)) return 'sync:settings.validation.gitProxyRequired';
      return null;
    case 'webdav':
      return /^https?:\/\//i.test(webdav.url.trim()) ? null : 'sync:settings.validation.webdavUrl';
    case 's3':
      return isBlank(s3.bucket, s3.accessKeyId) || !s3.secretAccessKey
        ? 'sync:settings.validation.s3Required'
        : null;
    case 'icloud':
      return 'sync:settings.validation.icloudUnsupported';
    case 'local_folder':
      return config.localFolder.root ? null : 'sync:settings.validation.localFolder';
    case 'ftp':
      return isBlank(ftp.host, ftp.username) ? 'sync:settings.validation.ftpRequired' : null;
    case 'sftp':
      if (isBlank(sftp.host, sftp.username)) return 'sync:settings.validation.sftpRequired';
      if (sftp.authType === 'password') return sftp.password ? null : 'sync:settings.validation.sftpPassword';
      return isBlank(sftp.privateKey) ? 'sync:settings.validation.sftpPrivateKey' : null;
    case 'official':
      return null;
  }
}

const isBlank = (...texts: string[]): boolean => texts.some((text) => text.trim() === '');

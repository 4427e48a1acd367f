import { expect, test } from 'vitest';
import type { CloudSyncConfig, CloudSyncProviderId } from '#contract/ssh/sync-config.ts';
import { createDefaultCloudSyncConfig } from '#core/cloud-sync/cloud-sync-defaults.ts';
import { validateCloudSyncConfig } from './validate-cloud-sync-config.ts';

const blocks = { local_folder: 'localFolder', official: 's3' } as const;

function configOf(provider: CloudSyncProviderId, settings: object): CloudSyncConfig {
  const config = createDefaultCloudSyncConfig('local', '');
  const block = provider in blocks ? blocks[provider as keyof typeof blocks] : (provider as 's3');
  return { ...config, provider, [block]: { ...config[block], ...settings } };
}

const sftp = { host: 'nas', username: 'ada' };

test.each<[CloudSyncProviderId, object, string]>([
  ['github', { repository: 'r', token: ' ' }, 'githubRequired'],
  ['github', { repository: 'r', token: 't', proxyEnabled: true }, 'githubProxyRequired'],
  ['git', { remoteUrl: 'http://git.example/a' }, 'gitHttps'],
  ['git', { remoteUrl: ' HTTPS://git.example/a', username: ' ', password: 'p' }, 'gitCredentials'],
  ['webdav', { url: 'dav.example' }, 'webdavUrl'],
  ['s3', { bucket: 'b', accessKeyId: 'a' }, 's3Required'],
  ['icloud', { directoryId: 'd' }, 'icloudUnsupported'],
  ['local_folder', {}, 'localFolder'],
  ['ftp', { host: 'nas' }, 'ftpRequired'],
  ['sftp', { host: 'nas' }, 'sftpRequired'],
  ['sftp', sftp, 'sftpPassword'],
  ['sftp', { ...sftp, password: 'p', authType: 'privateKey', privateKey: '\n' }, 'sftpPrivateKey'],
])('%s with %o asks for what is missing', (provider, settings, complaint) => {
  expect(() => validateCloudSyncConfig(configOf(provider, settings))).toThrow(
    expect.objectContaining({ translationKey: `sync:settings.validation.${complaint}` }),
  );
});

test.each<[CloudSyncProviderId, object]>([
  ['official', {}],
  ['github', { repository: 'r', token: 't', proxyUrl: '' }],
  ['git', { remoteUrl: ' HTTPS://git.example/a', username: 'ada', password: ' ' }],
  ['sftp', { ...sftp, authType: 'privateKey', privateKey: 'key' }],
])('%s with %o is complete', (provider, settings) => {
  const config = configOf(provider, settings);
  expect(validateCloudSyncConfig(config)).toEqual(config);
});

test('tidies the directory, and lets none lead out of its root', () => {
  const at = (dir: string) =>
    validateCloudSyncConfig(configOf('webdav', { url: 'https://dav.example', dir }));
  expect(at('a//b/./').webdav.dir).toBe('/a/b');
  expect(() => at('/a/../b')).toThrow(
    expect.objectContaining({ translationKey: 'errors:sync.parentSegment' }),
  );
});

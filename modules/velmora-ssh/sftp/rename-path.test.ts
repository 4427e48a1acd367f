import { posix } from 'node:path';
import { expect, test } from 'vitest';
import { renamePath } from './rename-path.ts';
import { StatusError } from './sftp-channel.ts';
import type { SFTPClient } from './sftp-client.ts';

/** A folder as macOS and Windows have them, or Linux. */
function folderOf(names: string[], isSame = (one: string, other: string) => one === other) {
  const find = (path: string) => names.findIndex((name) => isSame(name, posix.basename(path)));
  const sftp: Partial<SFTPClient> = {
    lstat: async (path) => (find(path) < 0 ? Promise.reject(new StatusError(2, '')) : {}),
    readDirectory: async () => names.map((name) => ({ name, attributes: {} })),
    rename: (_, to) => Promise.reject(new StatusError(4, `${to} exists`)),
    async replace(from, to) {
      names[find(from)] = posix.basename(to);
    },
  };
  return sftp as SFTPClient;
}

test('a name can get capitals where they make no difference, and never takes the place of another one', async () => {
  const names = ['readme', 'other'];
  const mac = folderOf(names, (one, other) => one.toLowerCase() === other.toLowerCase());
  await renamePath(mac, '/home/readme', '/home/README');
  expect(names).toEqual(['README', 'other']);
  await expect(renamePath(mac, '/home/README', '/home/Other')).rejects.toThrow('already exists');
  const linux = folderOf(['readme', 'README']);
  await expect(renamePath(linux, '/home/readme', '/home/README')).rejects.toThrow('already exists');
});

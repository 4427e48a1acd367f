import { posix } from 'node:path';
import type { SFTPDirectoryListing, SFTPEntry } from '#contract/ssh/sftp.ts';
import { isDirectory, isLink } from './attributes.ts';
import { explained, fileFailure } from './file-failure.ts';
import type { DirectoryEntry, SFTPClient } from './sftp-client.ts';

export async function listDirectory(sftp: SFTPClient, asked: string): Promise<SFTPDirectoryListing> {
  const path = await explained(sftp, asked, sftp.realPath(asked));
  const entries = await readFolder(sftp, path);
  return {
    path,
    ...(path !== '/' && { parentPath: posix.dirname(path) }),
    entries: await Promise.all(entries.map((entry) => describe(sftp, path, entry))),
  };
}

async function readFolder(sftp: SFTPClient, path: string): Promise<DirectoryEntry[]> {
  try {
    return await explained(sftp, path, sftp.readDirectory(path));
  } catch (error) {
    const isFile = await sftp.stat(path).then(
      (attributes) => !isDirectory(attributes),
      () => false,
    );
    throw isFile ? fileFailure('ENOTDIR', path) : error;
  }
}

async function describe(
  sftp: SFTPClient,
  folder: string,
  { name, attributes }: DirectoryEntry,
): Promise<SFTPEntry> {
  const path = posix.join(folder, name);
  const isSymlink = isLink(attributes);
  // A link that leads nowhere stays as it is, without a size.
  const target = isSymlink ? await sftp.stat(path).catch(() => ({ ...attributes, size: 0 })) : attributes;
  return {
    name,
    path,
    size: target.size ?? 0,
    mode: target.mode === undefined ? '' : (target.mode & 0o7777).toString(8).padStart(3, '0'),
    modTime: target.modTime ?? 0,
    isDir: isDirectory(target),
    isSymlink,
  };
}

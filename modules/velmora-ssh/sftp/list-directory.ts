/*
 * Lists a folder under its real path, with each link described by what it leads to.
 * `listDirectory` resolves the path, has `readFolder` fetch the raw entries, and passes them in
 * batches to `describe`, which asks the server again just for links. The order of the server's
 * answer is kept.
 */
import { posix } from 'node:path';
import { setImmediate as othersTurn } from 'node:timers/promises';
import type { SFTPDirectoryListing, SFTPEntry } from '#contract/ssh/sftp.ts';
import { isDirectory, isLink } from './attributes.ts';
import { explained, fileFailure } from './file-failure.ts';
import type { DirectoryEntry, SFTPClient } from './sftp-client.ts';

/** Entries that are looked at in one go. A folder of a hundred thousand would hold up all sessions. */
const atATime = 250;

export async function listDirectory(sftp: SFTPClient, asked: string): Promise<SFTPDirectoryListing> {
  const path = await explained(sftp, asked, sftp.realPath(asked));
  const found = await readFolder(sftp, path);
  const entries: SFTPEntry[] = [];
  for (let start = 0; start < found.length; start += atATime) {
    const some = found.slice(start, start + atATime).map((entry) => describe(sftp, path, entry));
    entries.push(...(await Promise.all(some)));
    // Entries that aren't links need no request, so awaiting them alone wouldn't let other input
    // and output have a turn.
    await othersTurn();
  }
  return { path, ...(path !== '/' && { parentPath: posix.dirname(path) }), entries };
}

async function readFolder(sftp: SFTPClient, path: string): Promise<DirectoryEntry[]> {
  try {
    return await explained(sftp, path, sftp.readDirectory(path));
  } catch (error) {
    // The server's own error may not say that the path is a file, so that is looked up afterwards.
    // If this fails as well, the first error stands.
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
  // The mode loses its file type and has at least three digits: 0o100644 becomes `644`, and 0o5
  // becomes `005`.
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

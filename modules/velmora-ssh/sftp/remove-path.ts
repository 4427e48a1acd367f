import { posix } from 'node:path';
import { createLimit, type Limit } from '#modules/velmora-ssh/limit.ts';
import { isDirectory } from './attributes.ts';
import { explained, fileFailure } from './file-failure.ts';
import type { SFTPClient } from './sftp-client.ts';

/** Folders that are read at the same time. Servers keep a limited number of them open. */
const mostFolders = 32;
const mostFiles = 256;

/** Removes a folder with all that is in it. Never follows a link, and never removes what holds the home directory. */
export async function removePath(sftp: SFTPClient, asked: string): Promise<void> {
  const path = asked.replace(/(?<=[^/])\/+$/, '');
  if (['', '.', '..'].includes(posix.basename(path))) throw fileFailure('EACCES', asked);
  const attributes = await explained(sftp, path, sftp.lstat(path));
  if (!isDirectory(attributes)) return explained(sftp, path, sftp.remove(path));

  const [real, home] = await Promise.all([sftp.realPath(path), sftp.realPath('.')]);
  if (`${home}/`.startsWith(real === '/' ? real : `${real}/`)) throw fileFailure('EACCES', asked);
  await removeFolder(sftp, real, createLimit(mostFolders), createLimit(mostFiles));
}

async function removeFolder(sftp: SFTPClient, folder: string, folders: Limit, files: Limit): Promise<void> {
  const entries = await folders(() => explained(sftp, folder, sftp.readDirectory(folder)));
  const removals = await Promise.allSettled(
    entries.map(async ({ name, attributes }) => {
      const path = posix.join(folder, name);
      const known = attributes.mode === undefined ? await sftp.lstat(path) : attributes;
      if (isDirectory(known)) await removeFolder(sftp, path, folders, files);
      else await files(() => explained(sftp, path, sftp.remove(path)));
    }),
  );
  // Whatever can go goes, and nothing is still being removed when the caller hears of a failure.
  for (const removal of removals) if (removal.status === 'rejected') throw removal.reason;
  await files(() => explained(sftp, folder, sftp.removeDirectory(folder)));
}

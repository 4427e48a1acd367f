import { posix } from 'node:path';
import { explained, fileFailure } from './file-failure.ts';
import type { SFTPClient } from './sftp-client.ts';

export async function renamePath(sftp: SFTPClient, from: string, to: string): Promise<void> {
  // Most servers refuse a name that is taken, but some replace the file.
  const [found] = await Promise.all([
    sftp.lstat(to).catch(() => null),
    explained(sftp, from, sftp.lstat(from)),
  ]);
  if (found && !(await isSameFile(sftp, from, to))) throw fileFailure('EEXIST', to);
  const rename = (found && sftp.replace) || sftp.rename;
  await explained(sftp, to, rename(from, to), { isNew: true });
}

/** Where capitals make no difference, as on macOS and Windows, a file answers to its new name already. */
async function isSameFile(sftp: SFTPClient, from: string, to: string): Promise<boolean> {
  if (from.toLowerCase() !== to.toLowerCase()) return false;
  const entries = await explained(sftp, to, sftp.readDirectory(posix.dirname(to)));
  const listed = (path: string) => entries.some(({ name }) => name === posix.basename(path));
  return listed(from) && !listed(to);
}

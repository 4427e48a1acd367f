import { posix } from 'node:path';
import { createFailure } from '#contract/failure.ts';
import { type Attributes, isDirectory, isFile, isLink } from './attributes.ts';
import { explained, fileFailure } from './file-failure.ts';
import type { OpenFile, SFTPClient } from './sftp-client.ts';

/** Two that are the same leave no doubt that the file is, too, where the server tells the time. */
export interface FileVersion {
  size: number;
  modTime: number | undefined;
}

interface InspectedFile extends FileVersion {
  /** Who may read and write it. */
  rights: number;
}

/** Looks at a file before it is read. Anything but a regular file could be endless, or never answer. */
export async function inspectFile(sftp: SFTPClient, path: string): Promise<InspectedFile> {
  const attributes = await explained(sftp, path, sftp.stat(path));
  if (isDirectory(attributes)) throw fileFailure('EISDIR', path);
  if (!isFile(attributes)) {
    throw createFailure('Only regular files can be read.', { theirWords: path });
  }
  const { size = 0, modTime, mode = 0o666 } = attributes;
  // The system's own files there all claim to have 4096 bytes.
  return { size: path.startsWith('/sys/') ? 0 : size, modTime, rights: mode & 0o666 };
}

/** Whoever owns a folder may have put a link there since a file in it was looked at, and it leads to one of the user's. */
export async function requireSame(file: OpenFile, path: string, seen?: Attributes | null): Promise<void> {
  if (seen?.uid === undefined) return;
  // Not every server tells all of it of an open file.
  const { uid, gid, modTime } = { ...seen, ...(await file.attributes()) };
  const isChanged = !isLink(seen) && seen.modTime !== undefined && modTime !== seen.modTime;
  if (uid !== seen.uid || gid !== seen.gid || isChanged) throw swapped(path);
}

export const swapped = (path: string): Error =>
  createFailure('Another file has taken its place.', { theirWords: path });

/**
 * The app hands back absolute paths as they were listed, without links on the way: one that is there now has come since, from
 * whoever owns a folder. Only a link at the end may lead on, if root has made it or the owner of what it leads to.
 */
export function requireSeen(asked: string, real: string, seen: Attributes | null, target: Attributes | null) {
  if (!posix.isAbsolute(asked) || real === asked) return;
  const { uid } = seen ?? {};
  const leadsOn = seen !== null && isLink(seen) && (!uid || uid === target?.uid);
  if (!leadsOn) throw swapped(asked);
}

/** For what is changed in a folder without following a link at its name. */
export async function requireSeenFolder(sftp: SFTPClient, path: string): Promise<void> {
  if (!posix.isAbsolute(path)) return;
  const folder = posix.dirname(path);
  // A missing one shows by itself.
  requireSeen(folder, await sftp.realPath(folder).catch(() => folder), null, null);
}

export async function changeAttributes(sftp: SFTPClient, asked: string, change: Attributes): Promise<void> {
  const [path, seen] = await explained(sftp, asked, Promise.all([sftp.realPath(asked), sftp.lstat(asked)]));
  const old = isLink(seen) ? await explained(sftp, path, sftp.lstat(path)) : seen;
  requireSeen(asked, path, seen, old);
  const file = isFile(old) || isDirectory(old) ? await sftp.open(path, 'read').catch(() => null) : null;
  // What the user can't read can still be his.
  if (!file) return explained(sftp, path, sftp.setAttributes(path, change));
  try {
    await requireSame(file, path, old);
    await explained(sftp, path, file.setAttributes(change));
  } finally {
    await file.close();
  }
}

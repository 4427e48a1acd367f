import { posix } from 'node:path';
import { createFailure, failureWords, namedFailure } from '#contract/failure.ts';
import type { FileVersion, ReplacedFile } from '#contract/ssh/sftp.ts';
import { type Attributes, isDirectory, isFile, isLink } from './attributes.ts';
import { explained, fileFailure } from './file-failure.ts';
import type { OpenFile, SFTPClient } from './sftp-client.ts';

interface InspectedFile extends FileVersion {
  /** Who may read and write it. */
  rights: number;
}

/** Looks at a file before it is read. Anything but a regular file could be endless, or never answer. */
export async function inspectFile(sftp: SFTPClient, path: string): Promise<InspectedFile> {
  const attributes = await explained(sftp, path, sftp.stat(path));
  if (isDirectory(attributes)) throw fileFailure('EISDIR', path);
  if (!isFile(attributes)) {
    throw namedFailure('no_regular_file', { theirWords: path });
  }
  const { mode = 0o666 } = attributes;
  const { size, modTime } = versionOf(attributes);
  // The system's own files there all claim to have 4096 bytes.
  return { size: path.startsWith('/sys/') ? 0 : size, modTime, rights: mode & 0o666 };
}

/** As listings show it. */
const versionOf = ({ size = 0, modTime = 0 }: Attributes): FileVersion => ({ size, modTime });

/** The file that a user knows by a path. `there` is what stands at it: some servers don't look through links. */
export const lookBehind = async (
  sftp: SFTPClient,
  path: string,
  there: Attributes | null,
): Promise<Attributes | null> => (there && isLink(there) ? sftp.stat(path).catch(() => null) : there);

/** `now` is null where nothing stands. */
export function requireReplaced(path: string, now: Attributes | null, replaced: ReplacedFile): void {
  if (!now || replaced === 'any') return;
  if (!replaced) throw fileFailure('EEXIST', path);
  const { size, modTime } = versionOf(now);
  // Some servers tell the time of a file, but not in a listing.
  const isSameTime = !modTime || !replaced.modTime || modTime === replaced.modTime;
  if (size !== replaced.size || !isSameTime)
    throw createFailure(failureWords.fileChanged, { theirWords: path });
}

/**
 * Whoever owns a folder may have put a link there since a file in it was looked at, and it leads to one of the user's. `path`
 * is the real one, but where the server doesn't look through links: there, one leads only to files of its own owner.
 */
export async function requireSame(
  sftp: SFTPClient,
  file: OpenFile,
  path: string,
  seen: Attributes,
): Promise<void> {
  if (seen.uid === undefined) return;
  // In one go: a log may have grown since, and would do so between two looks.
  const [opened, now, place] = await Promise.all([
    file.attributes(),
    sftp.lstat(path).catch(() => null),
    sftp.realPath(path),
  ]);
  // Not every server tells all of it of an open file.
  const { uid, gid, modTime } = { ...seen, modTime: now?.modTime, ...opened };
  const isElsewhere = isLink(seen)
    ? uid !== now?.uid
    : gid !== seen.gid || place !== path || modTime !== now?.modTime;
  if (uid !== seen.uid || isElsewhere) throw swapped(path);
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
    await requireSame(sftp, file, path, old);
    await explained(sftp, path, file.setAttributes(change));
  } finally {
    await file.close();
  }
}

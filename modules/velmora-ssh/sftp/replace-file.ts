import { randomUUID } from 'node:crypto';
import { posix } from 'node:path';
import { type Attributes, isDirectory, isFile, isLink } from './attributes.ts';
import { explained, fileFailure } from './file-failure.ts';
import { requireSame, swapped } from './inspect-file.ts';
import { fillFromDraft, type Leftovers, type UnfinishedChange, waitingPlace } from './leftovers.ts';
import { permissionDenied, StatusError } from './sftp-channel.ts';
import type { OpenFile, SFTPClient } from './sftp-client.ts';

export interface NewContent {
  /** Bytes. */
  size: number;
  /** The file's other names (hard links) get it too. To know of them takes a look at the whole folder. */
  isEdit?: boolean;
  /** No link leads there: one that does so now has come since the user agreed. */
  isRealPath?: boolean;
  write(file: OpenFile): Promise<void>;
}

/**
 * Gives a file new content, whole or not at all: it is written to a draft, which then takes the place of the old file.
 * Links stay and lead to the new content. Where the owner would change, an edited file has other names, or the folder takes
 * no new files, the complete draft is copied into the old file. What a lost connection leaves goes to the leftovers.
 */
export async function replaceFile(
  sftp: SFTPClient,
  asked: string,
  leftovers: Leftovers,
  content: NewContent,
): Promise<void> {
  const path = await explained(sftp, asked, sftp.realPath(asked));
  if (content.isRealPath && path !== asked) throw swapped(asked);
  const old = await sftp.lstat(path).catch(() => null);
  if (old && isDirectory(old)) throw fileFailure('EISDIR', path);
  if (old && !isFile(old) && !isLink(old)) {
    throw Object.assign(new Error('Only regular files can be written.'), { details: { message: path } });
  }

  // Beside the writing, so that it takes no time.
  const otherNames = old && content.isEdit ? hasOtherNames(sftp, path) : false;
  // Asked for in one go: else whose folder it is could put a link to another one in its place in between.
  const [draft, place] = await Promise.all([
    openDraft(sftp, path, old, leftovers),
    sftp.realPath(path).catch(() => null),
  ]);
  if (!draft) return overwrite(sftp, path, content);
  let unfinished: UnfinishedChange | null = null;
  try {
    if (place !== path) throw swapped(path);
    if (old && isLocked(old, draft.own)) throw fileFailure('EACCES', path);
    // The user knows the file, not the draft beside it.
    await explained(sftp, draft.isAlike ? path : draft.path, content.write(draft.file));
    if (old) {
      await draft.file.flush();
      if (draft.isAlike && old.mode !== undefined) await draft.file.setAttributes({ mode: old.mode });
    }
    if (draft.isAlike && !(await otherNames)) {
      await draft.file.close();
      // Not yet begun, it counts as unfinished too: the next connection sees for itself.
      unfinished = old && !sftp.replace ? { place: path, how: 'move' } : null;
      await explained(sftp, path, putInPlace(sftp, draft.path, path, old !== null), { isNew: !old });
      return;
    }
    await requireRoom(sftp, path, content.size - (old?.size ?? 0));
    const target = await explained(sftp, path, sftp.open(path, 'overwrite'));
    await requireSame(target, path, old);
    unfinished = { place: path, how: 'copy' };
    await explained(sftp, path, copyDraft(sftp, draft, target, content));
    unfinished = null;
    await target.close();
    await draft.file.close();
    await sftp.remove(draft.path);
  } catch (error) {
    await draft.file.close().catch(() => {});
    // A half-copied draft is the only whole copy of the new content: it stays for who comes to mend the file.
    if (unfinished?.how !== 'copy') await sftp.remove(draft.path).catch(() => {});
    if (!sftp.isOpen()) leftovers.set(draft.path, unfinished);
    throw error;
  }
}

/** A file for the new content, while the old one is still needed. */
interface Draft {
  path: string;
  file: OpenFile;
  /** Whether it can take the place of the old file, with the same owner. */
  isAlike: boolean;
  own: Attributes;
}

/** Beside the file, else at home. Null where the server takes no new file at all. */
async function openDraft(
  sftp: SFTPClient,
  path: string,
  old: Attributes | null,
  leftovers: Leftovers,
): Promise<Draft | null> {
  const name = `.${randomUUID()}.velmora-draft`;
  const beside = posix.join(posix.dirname(path), name);
  try {
    if (!old) return { path: beside, file: await sftp.open(beside, 'create'), isAlike: true, own: {} };
    const file = await unlessDenied(sftp.open(beside, 'create-private'));
    if (file) {
      const own = await file.attributes();
      return { path: beside, file, isAlike: await takesOwner(file, own, old), own };
    }
    const home = posix.join(await sftp.realPath('.'), name);
    const atHome = await unlessDenied(sftp.open(home, 'create-private'));
    return atHome && { path: home, file: atHome, isAlike: false, own: {} };
  } catch (error) {
    // The answer alone may have been lost.
    if (!sftp.isOpen()) leftovers.set(beside, null);
    return explained(sftp, path, Promise.reject(error));
  }
}

async function unlessDenied(opening: Promise<OpenFile>): Promise<OpenFile | null> {
  try {
    return await opening;
  } catch (error) {
    if (error instanceof StatusError && error.status === permissionDenied) return null;
    throw error;
  }
}

async function hasOtherNames(sftp: SFTPClient, path: string): Promise<boolean> {
  const entries = await sftp.readDirectory(posix.dirname(path)).catch(() => []);
  return entries.some(({ name, links }) => name === posix.basename(path) && links > 1);
}

async function takesOwner(file: OpenFile, own: Attributes, old: Attributes): Promise<boolean> {
  // Some servers don't look through links: the draft would replace the link.
  if (isLink(old)) return false;
  const { uid, gid } = old;
  if (uid === undefined || gid === undefined || (own.uid === uid && own.gid === gid)) return true;
  return file.setAttributes({ uid, gid }).then(
    () => true,
    () => false,
  );
}

/** The user has shut the file against changes; only the administrator's hand reaches past that. */
const isLocked = ({ uid, mode = 0o200 }: Attributes, own: Attributes): boolean =>
  uid !== undefined && uid !== 0 && uid === own.uid && (mode & 0o200) === 0;

async function putInPlace(sftp: SFTPClient, draft: string, path: string, isTaken: boolean): Promise<void> {
  if (!isTaken) return sftp.rename(draft, path);
  if (sftp.replace) return sftp.replace(draft, path);
  const old = waitingPlace(draft);
  await sftp.rename(path, old);
  try {
    await sftp.rename(draft, path);
  } catch (error) {
    await sftp.rename(old, path);
    throw error;
  }
  await sftp.remove(old);
}

/** Once begun, it goes through: who cancels it now gets a whole file all the same. */
async function copyDraft(
  sftp: SFTPClient,
  { path, file }: Draft,
  target: OpenFile,
  { write }: NewContent,
): Promise<void> {
  try {
    await fillFromDraft(sftp, path, target, write, file);
  } catch (error) {
    if (!sftp.isOpen()) throw error;
    await fillFromDraft(sftp, path, target, undefined, file);
  }
}

/** A file that grows in its place must not get stuck half-way. */
async function requireRoom(sftp: SFTPClient, path: string, growth: number): Promise<void> {
  const disk = await sftp.inspectDisk(path).catch(() => null);
  if (disk && disk.freeBytes < growth) throw fileFailure('ENOSPC', path);
}

/** The last resort: a connection that breaks now leaves a part. */
async function overwrite(sftp: SFTPClient, path: string, { size, write }: NewContent): Promise<void> {
  const file = await explained(sftp, path, sftp.open(path, 'overwrite'));
  try {
    await explained(sftp, path, write(file));
    await file.setAttributes({ size });
  } finally {
    await file.close();
  }
}

import { randomUUID } from 'node:crypto';
import { posix } from 'node:path';
import { type Attributes, isDirectory, isFile, isLink } from './attributes.ts';
import { explained, fileFailure } from './file-failure.ts';
import { permissionDenied, StatusError } from './sftp-channel.ts';
import type { OpenFile, SFTPClient } from './sftp-client.ts';

/**
 * Gives a file new content, whole or not at all: it is written beside the old one and then takes its place. Links
 * stay and lead to the new content. Only where the folder takes no new files, or the owner would change, is the old
 * file itself overwritten. What can't be tidied up goes to the leftovers.
 */
export async function replaceFile(
  sftp: SFTPClient,
  asked: string,
  leftovers: Set<string>,
  write: (file: OpenFile) => Promise<void>,
): Promise<void> {
  const path = await explained(sftp, asked, sftp.realPath(asked));
  const old = await sftp.lstat(path).catch(() => null);
  if (old && isDirectory(old)) throw fileFailure('EISDIR', path);
  if (old && !isFile(old) && !isLink(old)) {
    throw Object.assign(new Error('Only regular files can be written.'), { details: { message: path } });
  }

  const draft = posix.join(posix.dirname(path), `.${randomUUID()}.velmora-draft`);
  let file: OpenFile | null = null;
  let isComplete = false;
  try {
    file = await openDraft(sftp, path, draft, old);
    if (!file) return await overwrite(sftp, path, write);
    await explained(sftp, path, write(file));
    if (old) {
      await file.flush();
      if (old.mode !== undefined) await file.setAttributes({ mode: old.mode });
    }
    await file.close();
    isComplete = true;
    await explained(sftp, path, putInPlace(sftp, draft, path, old !== null), { isNew: !old });
  } catch (error) {
    await file?.close().catch(() => {});
    // Also where opening it has failed: the answer alone may have been lost.
    await sftp.remove(draft).catch(() => {
      // Without a replacement in one step, the old file may be out of its place by now.
      const isNeeded = isComplete && !sftp.replace;
      if (!sftp.isOpen() && !isNeeded) leftovers.add(draft);
    });
    throw error;
  }
}

/** Null when only the old file itself can be written. */
async function openDraft(
  sftp: SFTPClient,
  path: string,
  draft: string,
  old: Attributes | null,
): Promise<OpenFile | null> {
  if (!old) return explained(sftp, path, sftp.open(draft, 'create'));
  // Some servers don't look through links: the draft would replace the link.
  if (isLink(old)) return null;
  const file = await sftp.open(draft, 'create-private').catch((error) => {
    if (error instanceof StatusError && error.status === permissionDenied) return null;
    return explained(sftp, path, Promise.reject(error));
  });
  if (!file) return null;
  const { uid, gid } = old;
  const own = await file.attributes();
  if (uid === undefined || gid === undefined || (own.uid === uid && own.gid === gid)) return file;
  try {
    await file.setAttributes({ uid, gid });
    return file;
  } catch {
    await file.close();
    await sftp.remove(draft);
    return null;
  }
}

async function putInPlace(sftp: SFTPClient, draft: string, path: string, isTaken: boolean): Promise<void> {
  if (!isTaken) return sftp.rename(draft, path);
  if (sftp.replace) return sftp.replace(draft, path);
  // Broken off in between, both contents are still there under other names.
  const old = `${draft}-old`;
  await sftp.rename(path, old);
  try {
    await sftp.rename(draft, path);
  } catch (error) {
    await sftp.rename(old, path);
    throw error;
  }
  await sftp.remove(old);
}

async function overwrite(
  sftp: SFTPClient,
  path: string,
  write: (file: OpenFile) => Promise<void>,
): Promise<void> {
  const file = await explained(sftp, path, sftp.open(path, 'overwrite'));
  try {
    await explained(sftp, path, write(file));
  } finally {
    await file.close();
  }
}

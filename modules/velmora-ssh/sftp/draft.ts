import { randomUUID } from 'node:crypto';
import { posix } from 'node:path';
import type { Attributes } from './attributes.ts';
import { explained } from './file-failure.ts';
import type { Leftovers } from './noted-drafts.ts';
import { permissionDenied, StatusError } from './sftp-channel.ts';
import type { OpenFile, SFTPClient } from './sftp-client.ts';

/** New content on the server, while the old is still needed. */
export interface Draft {
  path: string;
  file: OpenFile;
  /** Beside the file, and so able to take its place. Else at home. */
  isBeside: boolean;
}

const ending = '.velmora-draft';
/** Nobody can guess it. */
export const newName = () => `.${randomUUID()}${ending}`;

/**
 * For a file that exists, the draft lies in a folder that is closed to others, under a name that nobody can guess: by a name
 * that he knows, whoever owns the folder around it could hand over another file. Null where the server takes no new file.
 */
export async function openDraft(
  sftp: SFTPClient,
  path: string,
  isNew: boolean,
  leftovers: Leftovers,
  attributes: Attributes = {},
): Promise<Draft | null> {
  const place = posix.join(posix.dirname(path), newName());
  const create = async (draft: string, isBeside: boolean): Promise<Draft | null> => {
    leftovers.note(draft);
    let file: OpenFile | null = null;
    try {
      file = isNew ? await sftp.open(draft, 'create', attributes) : await createClosed(sftp, draft);
      return file && { path: draft, file, isBeside };
    } finally {
      // The answer alone may have been lost.
      if (!file) leftovers.leave(draft, sftp);
    }
  };
  try {
    if (isNew) return await create(place, true);
    return (
      (await create(posix.join(place, randomUUID()), true)) ??
      (await create(posix.join(await sftp.realPath('.'), newName(), randomUUID()), false))
    );
  } catch (error) {
    return explained(sftp, path, Promise.reject(error));
  }
}

async function createClosed(sftp: SFTPClient, path: string): Promise<OpenFile | null> {
  const folder = posix.dirname(path);
  const [made, opened] = await Promise.allSettled([
    sftp.makeDirectory(folder, { mode: 0o700 }),
    sftp.open(path, 'create'),
  ]);
  if (opened.status === 'fulfilled') return opened.value;
  if (made.status === 'fulfilled') await sftp.removeDirectory(folder);
  const { reason } = made.status === 'rejected' ? made : opened;
  if (reason instanceof StatusError && reason.status === permissionDenied) return null;
  throw reason;
}

/** With its folder, if it has one. */
export async function removeDraft(sftp: SFTPClient, path: string): Promise<void> {
  const folder = posix.dirname(path);
  const removing = sftp.remove(path);
  if (!folder.endsWith(ending)) return removing;
  const removingFolder = sftp.removeDirectory(folder);
  // A draft that has taken the old file's place is gone from here.
  await removing.catch(() => {});
  await removingFolder;
}

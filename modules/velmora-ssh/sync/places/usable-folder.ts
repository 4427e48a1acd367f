import { randomUUID } from 'node:crypto';
import { posix } from 'node:path';
import { createFailure, failureWords } from '#contract/failure.ts';
import { pathParts } from './place.ts';

/** A server's folders, by their whole paths. */
export interface ServerFolders {
  /** In which the login begins. */
  home(): Promise<string>;
  /** False when the server refuses, also because it exists. */
  make(path: string): Promise<boolean>;
  remove(path: string): Promise<unknown>;
}

/**
 * Where this login can keep the library: in the wanted folder or, where only the server's owner may make one beside "/home",
 * in one of that name below its own. Leaves nothing behind.
 */
export async function findUsableFolder(dir: string, folders: ServerFolders): Promise<string> {
  const parts = pathParts(dir);
  const folder = `/${parts.join('/')}`;
  const home = await folders.home();
  const isInHome = parts[0] === '~';
  if (!isInHome && (await canWrite(folder, folders))) return folder;
  const own = posix.join(home, ...parts.slice(isInHome ? 1 : 0));
  if ((isInHome || parts.length === 1) && (await canWrite(own, folders))) return own;
  throw createFailure(failureWords.syncFolderRefused, { theirWords: home });
}

/** Only who tries it knows. */
async function canWrite(folder: string, { make, remove }: ServerFolders): Promise<boolean> {
  // By that name others take it away, should it be left.
  const parts = [...pathParts(folder), `sync.turn-${randomUUID()}`];
  const made: string[] = [];
  let isMade = false;
  for (let depth = 1; depth <= parts.length; depth++) {
    const part = `/${parts.slice(0, depth).join('/')}`;
    isMade = await make(part);
    if (isMade) made.unshift(part);
  }
  for (const part of made) await remove(part).catch(() => {});
  return isMade;
}

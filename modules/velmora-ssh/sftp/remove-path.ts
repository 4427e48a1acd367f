import { posix } from 'node:path';
import { createFailure, type Failure, failureWords, namedFailure } from '#contract/failure.ts';
import { mapInTurns } from '#modules/velmora-ssh/in-turns.ts';
import { createLimit, type Limit } from '#modules/velmora-ssh/limit.ts';
import { isDirectory } from './attributes.ts';
import { removeByCommand } from './by-command.ts';
import { explained, fileFailure } from './file-failure.ts';
import type { Leftovers } from './noted-drafts.ts';
import type { DirectoryEntry, SFTPClient } from './sftp-client.ts';

/** Folders that are read at the same time. Servers keep a limited number of them open. */
const mostFolders = 32;
const mostFiles = 256;
/** Of the entries that are known and not yet removed, in bytes. */
const mostMemory = 384 * 1024 * 1024;
const sizeOfEntry = 1000;

interface Removal {
  sftp: SFTPClient;
  folders: Limit;
  files: Limit;
  memoryLeft: number;
  /** The only one that is touched. Undefined where the server doesn't tell. */
  disk: number | undefined;
  /** One for all entries that are given up with it: their own would take seconds to make. */
  tooMuch: Error;
}

/** Removes a folder with all that is in it. Never follows a link, and never removes what holds the home directory. */
export async function removePath(
  sftp: SFTPClient,
  asked: string,
  leftovers: Leftovers,
  memoryLeft = mostMemory,
): Promise<void> {
  const path = asked.replace(/(?<=[^/])\/+$/, '');
  if (['', '.', '..'].includes(posix.basename(path))) throw fileFailure('EACCES', asked);
  const attributes = await explained(sftp, path, sftp.lstat(path));
  if (!isDirectory(attributes)) return explained(sftp, path, sftp.remove(path));

  const [real, home] = await Promise.all([sftp.realPath(path), sftp.realPath('.')]);
  if (`${home}/`.startsWith(real === '/' ? real : `${real}/`)) throw fileFailure('EACCES', asked);
  let hasBegun = false;
  try {
    if (await removeByCommand(sftp, real, leftovers)) return;
    hasBegun = true;
    await removeInTurns(sftp, real, memoryLeft);
  } catch (error) {
    const { message, details } = error as Failure;
    const isUntouched = message === failureWords.diskMounted && !hasBegun;
    if (!details?.message?.startsWith(`${real}/`) || isUntouched) throw error;
    throw createFailure(failureWords.partlyRemoved, { theirWords: `${details.message}: ${message}` });
  }
}

async function removeInTurns(sftp: SFTPClient, folder: string, memoryLeft: number): Promise<void> {
  // What was found last comes first: so the deepest folders are gone before others are read.
  const [folders, files] = [createLimit(mostFolders, 'last'), createLimit(mostFiles, 'last')];
  const tooMuch = namedFailure('folder_too_large');
  const disk = await diskOf(sftp, posix.dirname(folder));
  await removeFolder({ sftp, folders, files, memoryLeft, disk, tooMuch }, folder);
}

const diskOf = async (sftp: SFTPClient, folder: string) =>
  (await sftp.inspectDisk(folder).catch(() => null))?.id;

async function removeFolder(removal: Removal, folder: string): Promise<void> {
  const { sftp, folders, files } = removal;
  let size = 0;
  const remember = (some: DirectoryEntry[]) => {
    const more = some.length * (sizeOfEntry + folder.length);
    size += more;
    removal.memoryLeft -= more;
    // A server may invent folders in folders without end. Then the rest is given up.
    if (removal.memoryLeft < 0) throw removal.tooMuch;
  };
  const entries = await folders(async () => {
    remember([]);
    const disk = await diskOf(sftp, folder);
    if (disk !== undefined && disk !== removal.disk)
      throw createFailure(failureWords.diskMounted, { theirWords: folder });
    return explained(sftp, folder, sftp.readDirectory(folder, remember));
  });
  // Whatever can go goes, and nothing is still being removed when the caller hears of a failure.
  const failures: unknown[] = [];
  const removing = await mapInTurns(entries, (entry) =>
    removeEntry(removal, folder, entry).catch((error) => void failures.push(error)),
  );
  await Promise.all(removing);
  if (removal.memoryLeft >= 0) removal.memoryLeft += size;
  if (failures.length) throw failures[0];
  await files(() => explained(sftp, folder, sftp.removeDirectory(folder)));
}

async function removeEntry(removal: Removal, folder: string, { name, attributes }: DirectoryEntry) {
  const { sftp, files } = removal;
  const path = posix.join(folder, name);
  const known = attributes.mode === undefined ? await files(() => sftp.lstat(path)) : attributes;
  if (isDirectory(known)) await removeFolder(removal, path);
  else await files(() => explained(sftp, path, sftp.remove(path)));
}

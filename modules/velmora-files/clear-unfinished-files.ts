import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { publishFile } from './velmora-files.ts';
import { isDraft } from './whole-file.ts';

interface Folders {
  documentFolder: string;
  cacheFolder: string;
  downloadsFolder: string;
}

/**
 * What transfers have left behind when the app ended, at a time when none runs. A download's content comes in one piece
 * when it is complete, so one with content only missed its way to the user's folder.
 */
export async function clearUnfinishedFiles(folders: Folders): Promise<void> {
  // Copies of files on their way to a server: the user has the files themselves.
  await rm(join(folders.cacheFolder, 'picked'), { recursive: true, force: true });

  const folder = join(folders.documentFolder, 'Downloads');
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    const [, displayName] = /^\.(.+)\.part$/.exec(name) ?? [];
    if (displayName && (await stat(path)).size > 0) {
      // Where the folder can't be written now, it may be the next time.
      await publishFile(path, folders.downloadsFolder, displayName).catch(() => {});
    } else if (displayName || isDraft(name)) await rm(path, { force: true });
  }
}

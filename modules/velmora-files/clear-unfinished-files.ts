import { readdir, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { publishFile } from './velmora-files.ts';
import { isDraft } from './whole-file.ts';

interface Folders {
  documentFolder: string;
  cacheFolder: string;
  downloadsFolder: string;
}

/**
 * What transfers have left behind when the app ended, at a time when none runs, but for what is still needed. A download's
 * content comes in one piece when it is complete, so one with content only missed its way to the user's folder.
 */
export async function clearUnfinishedFiles(folders: Folders, needed: ReadonlySet<string>): Promise<void> {
  // Copies of files on their way to a server, each in a folder of its own: the user has the files themselves.
  const copies = join(folders.cacheFolder, 'picked');
  const neededCopies = new Set([...needed].map((path) => dirname(path)));
  for (const name of await readdir(copies).catch(() => []))
    if (!neededCopies.has(join(copies, name))) await rm(join(copies, name), { recursive: true, force: true });

  const folder = join(folders.documentFolder, 'Downloads');
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    if (needed.has(path)) continue;
    const [, displayName] = /^\.(.+)\.part$/.exec(name) ?? [];
    if (displayName && (await stat(path)).size > 0) {
      // Where the folder can't be written now, it may be the next time.
      await publishFile(path, folders.downloadsFolder, displayName).catch(() => {});
    } else if (displayName || isDraft(name)) await rm(path, { force: true });
  }
}

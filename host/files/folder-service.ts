import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import type { Folder, FolderService } from '#contract/host-services.ts';
import { failure } from '#host/database/failure.ts';
import { type FilePlaces, pathOf, uriOf } from './file-places.ts';

/** The picker shows the whole disk: only names, and only folders. */
export function createFolderService(places: FilePlaces): FolderService {
  return {
    async list(directoryUri) {
      const path = directoryUri === null ? homedir() : pathOf(directoryUri);
      const parent = dirname(path);
      const entries = await readdir(path, { withFileTypes: true });
      const folders = await Promise.all(
        entries.map(async (entry) => {
          if (entry.name.startsWith('.')) return null;
          const isFolder = entry.isSymbolicLink()
            ? await isDirectory(join(path, entry.name))
            : entry.isDirectory();
          return isFolder ? folderAt(join(path, entry.name)) : null;
        }),
      );
      return {
        ...folderAt(path),
        path,
        parentUri: parent === path ? null : uriOf(parent),
        folders: folders
          .filter((folder) => folder !== null)
          .sort((a, b) => a.name.localeCompare(b.name, undefined, { numeric: true })),
      };
    },
    async create(parentUri, name) {
      if (name !== basename(name) || ['', '.', '..'].includes(name))
        throw failure('EINVAL', `no name for a folder: ${name}`);
      const path = join(pathOf(parentUri), name);
      await mkdir(path);
      return folderAt(path);
    },
    grant: places.grant,
  };
}

/** The top of a disk has no name but its path. */
const folderAt = (path: string): Folder => ({ uri: uriOf(path), name: basename(path) || path });

const isDirectory = (path: string): Promise<boolean> =>
  stat(path).then(
    (facts) => facts.isDirectory(),
    () => false,
  );

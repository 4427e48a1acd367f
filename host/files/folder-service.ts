import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { FolderService } from '../../contract/host-services.ts';
import { type FilePlaces, pathOf, uriOf } from './file-places.ts';

/** The picker shows the whole disk: only names, and only folders. */
export function createFolderService(places: FilePlaces): FolderService {
  return {
    async list(directoryUri) {
      const folder = directoryUri === null ? homedir() : pathOf(directoryUri);
      const entries = await readdir(folder, { withFileTypes: true });
      const folders = await Promise.all(
        entries.map(async (entry) => {
          if (entry.name.startsWith('.')) return null;
          const path = join(folder, entry.name);
          const isFolder = entry.isSymbolicLink()
            ? await stat(path).then(
                (facts) => facts.isDirectory(),
                () => false,
              )
            : entry.isDirectory();
          return isFolder ? { uri: uriOf(path), name: entry.name } : null;
        }),
      );
      return folders
        .filter((entry) => entry !== null)
        .sort((a, b) => a.name.localeCompare(b.name, undefined, { numeric: true }));
    },
    grant: places.grant,
  };
}

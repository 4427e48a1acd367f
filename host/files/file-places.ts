import { lstat, realpath, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { failureWords } from '#contract/failure.ts';
import { failure } from '#host/database/failure.ts';
import { readJSONFile, writeJSONFile } from './json-file.ts';

/** Knows where the app may work with files. Every path it hands out lies there, with all links followed. */
export interface FilePlaces {
  locate(uri: string): Promise<string>;
  /** For moving and deleting: a link itself, not what it leads to, and never one of the places. */
  locateEntry(uri: string): Promise<string>;
  /** Adds a folder that the user has picked, for good. */
  grant(directoryUri: string): Promise<void>;
}

export interface FilePlacesOptions {
  /** Holds keys and logins: closed, whatever the user picks, but for the app's own folders in it. */
  dataFolder: string;
  ownFolders: string[];
}

export async function openFilePlaces({ dataFolder, ownFolders }: FilePlacesOptions): Promise<FilePlaces> {
  const grantsFile = join(dataFolder, 'granted-folders.json');
  const granted = new Set((await readJSONFile<string[]>(grantsFile)) ?? []);

  const isOpen = (path: string): boolean =>
    ownFolders.some((folder) => isWithin(folder, path)) ||
    (!isWithin(dataFolder, path) && [...granted].some((folder) => isWithin(folder, path)));

  function requireOpen(path: string, uri: string): string {
    if (!isOpen(path)) throw refused(uri);
    return path;
  }

  return {
    locate: async (uri) => requireOpen(await followLinks(pathOf(uri), uri), uri),
    async locateEntry(uri) {
      const asked = pathOf(uri);
      const path = requireOpen(join(await followLinks(dirname(asked), uri), basename(asked)), uri);
      const holdsPlace = [dataFolder, ...ownFolders, ...granted].some((place) => isWithin(path, place));
      if (holdsPlace) throw refused(uri);
      return path;
    },
    async grant(directoryUri) {
      const folder = await realpath(pathOf(directoryUri));
      if (!(await stat(folder)).isDirectory())
        throw failure('ENOTDIR', `${failureWords.notDirectory}: ${directoryUri}`);
      granted.add(folder);
      await writeJSONFile(grantsFile, [...granted]);
    },
  };
}

export const uriOf = (path: string): string => pathToFileURL(path).href;

/** Without an ending separator, which the links and names of the system don't have either. */
export function pathOf(uri: string): string {
  if (!uri.startsWith('file:')) throw refused(uri);
  const path = fileURLToPath(uri);
  return join(dirname(path), basename(path));
}

export function isWithin(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** The end of the path may be missing. */
async function followLinks(path: string, uri: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  const found = await lstat(path).catch(() => null);
  // Writing through a link to a missing file would make that file.
  if (found?.isSymbolicLink()) throw refused(uri);
  // The file has come meanwhile.
  if (found) return followLinks(path, uri);
  return join(await followLinks(dirname(path), uri), basename(path));
}

const refused = (uri: string) =>
  failure('EACCES', `${failureWords.permissionDenied}: the app has no access to ${uri}`);

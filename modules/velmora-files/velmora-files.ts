import { mkdir, open, readdir, rm, stat, unlink } from 'node:fs/promises';
import { basename, join, parse } from 'node:path';
import { pathToFileURL } from 'node:url';
import { safeLocalName } from '#contract/safe-local-name.ts';
import {
  isPublishedUri,
  type PublishedDownload,
  type PublishedUri,
  type VelmoraFilesModule,
} from '#contract/velmora-files.ts';
import { mediaTypeOf } from './media-type.ts';
import { findSystemOpener } from './system-opener.ts';
import { isDraft, moveWhole } from './whole-file.ts';

export interface VelmoraFilesOptions {
  privateFolder: string;
  /** The user's own, where other programs find the files too. */
  downloadsFolder: string;
  /** Path of one of the app's files; refuses any other. */
  locate(uri: string): Promise<string>;
}

/** Sharing is left to the page: only the browser has the system's share sheet. */
export type OfferedVelmoraFiles = Omit<VelmoraFilesModule, 'openFile' | 'shareDownload'> &
  Partial<Pick<VelmoraFilesModule, 'openFile'>>;

const publishedRoot = 'content://velmora/downloads/';

export function createVelmoraFiles(options: VelmoraFilesOptions): OfferedVelmoraFiles {
  const { privateFolder, downloadsFolder, locate } = options;
  const privateDirectory = pathToFileURL(privateFolder).href;
  const opener = findSystemOpener();
  return {
    getPrivateDirectory: () => privateDirectory,
    publishDownload: async (temporaryFileUri, displayName) =>
      publishFile(await locate(temporaryFileUri), downloadsFolder, displayName),
    listDownloads: () => listFiles(downloadsFolder),
    deleteDownload: async (uri) => unlink(publishedPath(downloadsFolder, uri)),
    ...(opener && {
      openFile: async (uri) =>
        opener.openFile(isPublishedUri(uri) ? publishedPath(downloadsFolder, uri) : await locate(uri)),
    }),
  };
}

/** Never overwrites: gives the name that the file has got. */
export async function publishFile(
  path: string,
  downloadsFolder: string,
  displayName: string,
): Promise<string> {
  const name = await reserveName(downloadsFolder, safeLocalName(displayName));
  const target = join(downloadsFolder, name);
  try {
    await moveWhole(path, target);
  } catch (error) {
    await rm(target, { force: true });
    throw error;
  }
  return name;
}

export function publishedPath(downloadsFolder: string, uri: PublishedUri): string {
  const name = uri.startsWith(publishedRoot) ? decodeURIComponent(uri.slice(publishedRoot.length)) : '';
  if (['', '.', '..'].includes(name) || name !== basename(name)) throw new Error(`no such file: ${uri}`);
  return join(downloadsFolder, name);
}

/** An empty file holds the name until the content has come. */
async function reserveName(folder: string, wanted: string): Promise<string> {
  // What could be read by all on a server lay, perhaps, in a folder that couldn't.
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const { name: stem, ext } = parse(wanted);
  for (let number = 0; ; number += 1) {
    const name = number ? `${stem} (${number})${ext}` : wanted;
    try {
      await (await open(join(folder, name), 'wx')).close();
      return name;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

async function listFiles(folder: string): Promise<PublishedDownload[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((error) => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });
  const files = entries.filter((entry) => entry.isFile() && !isDraft(entry.name));
  const listed = await Promise.all(
    files.map(async ({ name }): Promise<PublishedDownload | null> => {
      // The user may delete one meanwhile.
      const facts = await stat(join(folder, name)).catch(() => null);
      return (
        facts && {
          name,
          uri: `${publishedRoot}${encodeURIComponent(name)}` as PublishedUri,
          size: facts.size,
          mimeType: mediaTypeOf(name),
          modificationTime: Math.round(facts.mtimeMs),
        }
      );
    }),
  );
  return listed.filter((download) => download !== null);
}

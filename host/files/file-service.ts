import { createHash } from 'node:crypto';
import { constants, createReadStream, type Stats } from 'node:fs';
import { mkdir, open, readdir, readFile, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { FileCalls, FileFacts } from '#contract/platform/files.ts';
import { mediaTypeOf } from '#modules/velmora-files/media-type.ts';
import { copyWhole, isDraft, moveWhole, writeAt, writeWhole } from '#modules/velmora-files/whole-file.ts';
import { type FilePlaces, pathOf, uriOf } from './file-places.ts';

/** `changed` hears of every path that was written, moved or deleted, before the caller does. */
export function createFileService(places: FilePlaces, changed: (path: string) => Promise<void>): FileCalls {
  const write = async (uri: string, content: string | Uint8Array): Promise<void> => {
    const path = await places.locate(uri);
    await writeWhole(path, content);
    await changed(path);
  };

  const inspect = async (uri: string): Promise<FileFacts | null> => {
    const facts = await orIfMissing(
      places.locate(uri).then((path) => stat(path)),
      null,
    );
    return facts && describe(uri, facts);
  };

  return {
    inspect,
    async list(directoryUri) {
      const names = await orIfMissing(
        places.locate(directoryUri).then((folder) => readdir(folder)),
        [],
      );
      const asked = pathOf(directoryUri);
      // A link that leads out of the app's places is none of its files.
      const files = await Promise.all(
        names
          .filter((name) => !isDraft(name))
          .map((name) => inspect(uriOf(join(asked, name))).catch(() => null)),
      );
      return files.filter((file) => file !== null);
    },
    async createDirectory(uri) {
      const path = await places.locate(uri);
      await mkdir(path, { recursive: true });
      await changed(path);
    },
    readText: async (uri) => readFile(await places.locate(uri), 'utf8'),
    readBytes: async (uri) => readFile(await places.locate(uri)),
    writeText: write,
    writeBytes: write,
    async writePiece(uri, position, bytes) {
      const path = await places.locate(uri);
      await mkdir(dirname(path), { recursive: true });
      const file = await open(path, constants.O_WRONLY | constants.O_CREAT);
      await writeAt(file, position, [bytes]).finally(() => file.close());
      await changed(path);
    },
    async copy(fromUri, toUri) {
      const to = await places.locate(toUri);
      await copyWhole(await places.locate(fromUri), to);
      await changed(to);
    },
    async move(fromUri, toUri) {
      const from = await places.locateEntry(fromUri);
      const to = await places.locateEntry(toUri);
      await moveWhole(from, to);
      await Promise.all([changed(from), changed(to)]);
    },
    async delete(uri) {
      const path = await places.locateEntry(uri);
      await rm(path, { recursive: true, force: true });
      await changed(path);
    },
    async md5(uri) {
      const hash = createHash('md5');
      await pipeline(createReadStream(await places.locate(uri)), hash);
      return hash.digest('hex');
    },
  };
}

function describe(uri: string, facts: Stats): FileFacts {
  const name = basename(pathOf(uri));
  const isDirectory = facts.isDirectory();
  return {
    name,
    uri,
    isDirectory,
    size: isDirectory ? 0 : facts.size,
    mimeType: isDirectory ? '' : mediaTypeOf(name),
    modificationTime: Math.round(facts.mtimeMs),
  };
}

async function orIfMissing<Found, Otherwise>(
  finding: Promise<Found>,
  otherwise: Otherwise,
): Promise<Found | Otherwise> {
  try {
    return await finding;
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'ENOENT' || code === 'ENOTDIR') return otherwise;
    throw error;
  }
}

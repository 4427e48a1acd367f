import { randomUUID } from 'node:crypto';
import { cp, type FileHandle, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Marks what a crash may leave behind; no list shows it. */
const draftEnding = '.velmora-draft';

export const isDraft = (name: string): boolean => name.endsWith(draftEnding);

/** A crash leaves the old content or the new, never a part. */
export function writeWhole(path: string, content: string | Uint8Array, mode = 0o666): Promise<void> {
  return replaceWhole(path, (draft) => writeFile(draft, content, { mode, flush: true }));
}

/** A disk with too little room takes a part of it without a word, and refuses only the rest. */
export async function writeAt(file: FileHandle, position: number, pieces: Uint8Array[]): Promise<void> {
  const { bytesWritten } = await file.writev(pieces, position);
  const rest = pieces.reduce((sum, { length }) => sum + length, -bytesWritten);
  if (rest > 0) await writeAt(file, position + bytesWritten, [Buffer.concat(pieces).subarray(-rest)]);
}

/** Also copies a folder, where none stands yet. */
export function copyWhole(from: string, to: string): Promise<void> {
  return replaceWhole(to, (draft) => cp(from, draft, { recursive: true, verbatimSymlinks: true }));
}

/** Also where both places lie on different disks. */
export async function moveWhole(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true });
  try {
    await rename(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    await copyWhole(from, to);
    await rm(from, { recursive: true });
  }
}

/** A free name in a folder for something unfinished. */
export const draftIn = (folder: string): string => join(folder, `.${randomUUID()}${draftEnding}`);

/** `make` writes the new content, a file or a folder, to the path that it gets. */
export async function replaceWhole(path: string, make: (draft: string) => Promise<void>): Promise<void> {
  const folder = dirname(path);
  await mkdir(folder, { recursive: true });
  const draft = draftIn(folder);
  try {
    await make(draft);
    await rename(draft, path);
  } catch (error) {
    await rm(draft, { recursive: true, force: true });
    throw error;
  }
}

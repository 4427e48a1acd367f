import { isDirectory, isFile } from './attributes.ts';
import { explained, fileFailure } from './file-failure.ts';
import type { SFTPClient } from './sftp-client.ts';

/** Two that are the same leave no doubt that the file is, too, where the server tells the time. */
export interface FileVersion {
  size: number;
  modTime: number | undefined;
}

interface InspectedFile extends FileVersion {
  /** Who may read and write it. */
  rights: number;
}

/** Looks at a file before it is read. Anything but a regular file could be endless, or never answer. */
export async function inspectFile(sftp: SFTPClient, path: string): Promise<InspectedFile> {
  const attributes = await explained(sftp, path, sftp.stat(path));
  if (isDirectory(attributes)) throw fileFailure('EISDIR', path);
  if (!isFile(attributes)) {
    throw Object.assign(new Error('Only regular files can be read.'), { details: { message: path } });
  }
  const { size = 0, modTime, mode = 0o666 } = attributes;
  return { size, modTime, rights: mode & 0o666 };
}

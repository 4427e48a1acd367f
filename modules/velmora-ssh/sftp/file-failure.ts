import { posix } from 'node:path';
import { createFailure, type Failure, failureWords, namedFailure } from '#contract/failure.ts';
import { permissionDenied, StatusError } from './sftp-channel.ts';
import type { SFTPClient } from './sftp-client.ts';

const words = {
  ENOENT: failureWords.fileMissing,
  EEXIST: failureWords.fileExists,
  EACCES: failureWords.permissionDenied,
  EROFS: failureWords.readOnly,
  ENOSPC: failureWords.diskFull,
  ENAMETOOLONG: failureWords.nameTooLong,
  ENOTEMPTY: failureWords.directoryNotEmpty,
  EISDIR: failureWords.isDirectory,
  ENOTDIR: failureWords.notDirectory,
} as const;

type FileFailureCode = keyof typeof words;

/** The path stands beside the message: a file named "cancelled.txt" must not make a cancelled call of a failed one. */
export const fileFailure = (code: FileFailureCode, path: string): Failure =>
  createFailure(words[code], { code, theirWords: path });

const statusCodes: Record<number, FileFailureCode> = { 2: 'ENOENT', [permissionDenied]: 'EACCES' };
const generalFailure = 4;
/** So OpenSSH calls a name that is too long, among other things. */
const badMessage = 5;
/** Bytes that file systems take. */
const longestName = 255;

/** Free space below this counts as none: the block that didn't fit has partly been written. */
const leastSpace = 256 * 1024;

/** Waits for a request and says why it failed. Servers call most of their reasons "Failure": then it looks for them. */
export async function explained<Value>(
  sftp: SFTPClient,
  path: string,
  work: Promise<Value>,
  { isNew = false } = {},
): Promise<Value> {
  try {
    return await work;
  } catch (error) {
    if (!(error instanceof StatusError)) throw error;
    const isTooLong = error.status === badMessage && Buffer.byteLength(posix.basename(path)) > longestName;
    const code = isTooLong ? 'ENAMETOOLONG' : statusCodes[error.status];
    if (code) throw fileFailure(code, path);
    const told = refusal(path, error.message || String(error.status));
    const cause =
      told.code === 'refused_by_server' && error.status === generalFailure
        ? await findCause(sftp, path, isNew)
        : null;
    throw cause ? fileFailure(cause, path) : told;
  }
}

/** By the server's own words. */
export function refusal(path: string, words: string): Failure {
  const code = codeNamedIn(words.replaceAll(path, ''));
  if (code) return fileFailure(code, path);
  return namedFailure('refused_by_server', { theirWords: `${path}: ${words}` });
}

function codeNamedIn(message: string): FileFailureCode | undefined {
  const lower = message.toLowerCase();
  return (Object.keys(words) as FileFailureCode[]).find((code) => lower.includes(words[code]));
}

async function findCause(sftp: SFTPClient, path: string, isNew: boolean): Promise<FileFailureCode | null> {
  const [file, disk] = await Promise.all([
    sftp.lstat(path).catch(() => null),
    sftp.inspectDisk(posix.dirname(path)).catch(() => null),
  ]);
  if (isNew && file) return 'EEXIST';
  if (disk?.isReadOnly) return 'EROFS';
  return disk && disk.freeBytes < leastSpace ? 'ENOSPC' : null;
}

/** A failure of this machine's own files, which names the file in its message. */
export function localFailure(error: unknown): unknown {
  const { code, message, path } = error as NodeJS.ErrnoException;
  if (!code || !path) return error;
  return createFailure(message.split(',')[0] ?? '', { code: code as `E${string}`, theirWords: path });
}

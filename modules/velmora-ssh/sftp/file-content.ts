/*
 * Reads a whole remote file into memory, and wraps a buffer as the new content of one, both in
 * blocks at the connection's pace. A read checks the size by path, opens the file, compares it
 * with what was seen before, and only then collects blocks.
 */
import { namedFailure } from '#contract/failure.ts';
import { readableFileSize } from '#contract/ssh/sftp.ts';
import type { Attributes } from './attributes.ts';
import { moveBlocks, readBlocks, sizeOf } from './file-blocks.ts';
import { explained } from './file-failure.ts';
import { inspectFile, requireSame } from './inspect-file.ts';
import type { NewContent } from './replace-file.ts';
import type { SFTPClient } from './sftp-client.ts';

const never = new AbortController().signal;

/** A whole remote file in memory. */
export async function readContent(sftp: SFTPClient, path: string, seen: Attributes = {}): Promise<Buffer> {
  const { size } = await inspectFile(sftp, path);
  const blocks: { position: number; pieces: Buffer[] }[] = [];
  let total = 0;
  const take = async (position: number, pieces: Buffer[]) => {
    blocks.push({ position, pieces });
    total += sizeOf(pieces);
    // A file that reports size 0 is read until it ends, so the check of the reported size can't
    // stop it.
    if (total > readableFileSize) throw tooLarge(path);
  };
  if (size > readableFileSize) throw tooLarge(path);

  const file = await explained(sftp, path, sftp.open(path, 'read'));
  try {
    await requireSame(sftp, file, path, seen);
    await explained(sftp, path, readBlocks(file, size, { pace: sftp.pace, signal: never }, take));
  } finally {
    file.close().catch(() => {});
  }
  // Blocks under way together may arrive in any order.
  blocks.sort((first, second) => first.position - second.position);
  return Buffer.concat(blocks.flatMap(({ pieces }) => pieces));
}

/**
 * Blocks are views of `content`, which must stay unchanged until the write ends.
 */
export const newContent = (sftp: SFTPClient, content: Buffer): NewContent => ({
  size: content.length,
  isEdit: true,
  write: (file) =>
    moveBlocks(content.length, { pace: sftp.pace, signal: never }, (position, length) =>
      file.write(position, content.subarray(position, position + length)),
    ),
});

const tooLarge = (path: string) => namedFailure('file_too_large', { theirWords: path });

import { unlessAborted } from '#modules/velmora-ssh/connection/deadline.ts';
import type { Pace } from '#modules/velmora-ssh/connection/pace.ts';
import type { OpenFile } from './sftp-client.ts';

export interface BlockOptions {
  pace: Pace;
  signal: AbortSignal;
  /** The first byte to move; those before it are there. */
  from?: number;
}

/**
 * Moves a file in blocks, with as many under way as the line can use. Rejects at the first failure; blocks that are
 * still under way then end by themselves.
 */
export async function moveBlocks(
  size: number,
  { pace, signal, from = 0 }: BlockOptions,
  move: (position: number, length: number) => Promise<void>,
): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  let left = size - from;
  let failed = false;
  const moveAll = async () => {
    for (let position = from; position < size; ) {
      const length = Math.min(pace.blockSize(), size - position);
      const leave = await pace.enter(length);
      if (signal.aborted || failed) return leave();
      move(position, length)
        .then(
          () => {
            left -= length;
            if (left === 0) resolve();
          },
          (error) => {
            failed = true;
            reject(error);
          },
        )
        .finally(leave);
      position += length;
    }
  };
  if (left === 0) resolve();
  moveAll();
  await unlessAborted(signal, promise);
}

/** Hands over a remote file block by block, in any order. */
export async function readBlocks(
  file: OpenFile,
  size: number,
  options: BlockOptions,
  take: (position: number, pieces: Buffer[]) => Promise<void>,
): Promise<void> {
  // The system's own files, as in /proc, have content but no size.
  for (let position = 0; size === 0; ) {
    const pieces = await unlessAborted(options.signal, file.read(position, 32 * 1024));
    if (!pieces.length) return;
    await take(position, pieces);
    position += sizeOf(pieces);
  }
  await moveBlocks(size, options, async (position, length) => {
    const pieces = await file.read(position, length);
    if (sizeOf(pieces) < length) throw new Error('The file became shorter while it was read.');
    await take(position, pieces);
  });
}

export const sizeOf = (pieces: Buffer[]): number => pieces.reduce((sum, { length }) => sum + length, 0);

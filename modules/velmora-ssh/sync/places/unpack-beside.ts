import { workBeside } from '#modules/velmora-ssh/work-beside.ts';
import { type GitObject, type ObjectType, PackTooLarge, readPack } from './git-pack.ts';

/** Read at once. Any more would be felt in the sessions. */
const small = 1024 * 1024;
const roomOfSmall = 4 * 1024 * 1024;
/** A server that can't pick files sends all that stand beside the library. */
export const room = 128 * 1024 * 1024;
const worker = new URL('./unpack-worker.ts', import.meta.url);
const limits = { timeMs: 30_000, memoryMb: 512 };

export interface Unpacked {
  objects: { name: string; type: ObjectType; length: number }[];
  /** Of all objects, one behind the other. */
  content: Uint8Array;
}

/** The objects in a pack by name; a large one is read in a thread of its own. */
export async function unpack(pack: Buffer): Promise<Map<string, GitObject>> {
  try {
    if (pack.length <= small) return readPack(pack, roomOfSmall);
  } catch (error) {
    if (!(error instanceof PackTooLarge)) throw error;
  }
  const { objects, content } = await workBeside<Unpacked>(worker, pack, limits);
  const all = Buffer.from(content.buffer);
  let at = 0;
  return new Map(
    objects.map(({ name, type, length }) => {
      at += length;
      return [name, { type, content: all.subarray(at - length, at) }];
    }),
  );
}

import { readBlocks } from './file-blocks.ts';
import { swapped } from './inspect-file.ts';
import type { OpenFile, SFTPClient } from './sftp-client.ts';

/**
 * Drafts that a lost connection has left on a server, by their path. With a place: the draft is complete, and what
 * stands there is neither the old file nor the new.
 */
export type Leftovers = Map<string, UnfinishedChange | null>;

export interface UnfinishedChange {
  place: string;
  how: 'copy' | 'move';
}

/** Where the old file waits while the draft takes its place, on a server that can't do both at once. */
export const waitingPlace = (draft: string): string => `${draft}-old`;

/** Finishes what was cut off, and removes the rest. What the server refuses stays as it is. */
export async function clearLeftovers(sftp: SFTPClient, leftovers: Leftovers): Promise<void> {
  await Promise.all(
    [...leftovers].map(async ([draft, unfinished]) => {
      try {
        if (unfinished) await finish(sftp, draft, unfinished);
        await sftp.remove(draft);
      } catch {
        if (!sftp.isOpen()) return;
      }
      leftovers.delete(draft);
    }),
  );
}

/**
 * Writes a complete draft over an open file. `write` gives the same content from here, for a server that can't copy. By the
 * draft's name whoever owns its folder could hand over another file: `written` is the one that was written.
 */
export async function fillFromDraft(
  sftp: SFTPClient,
  draft: string,
  target: OpenFile,
  write?: (target: OpenFile) => Promise<void>,
  written?: OpenFile,
): Promise<void> {
  const source = await sftp.open(draft, 'read');
  try {
    const { size = 0, modTime } = await source.attributes();
    const own = (await written?.attributes()) ?? { size, modTime };
    if (own.size !== size || own.modTime !== modTime) throw swapped(draft);
    if (sftp.copy) await sftp.copy(source, target);
    else if (write) await write(target);
    else await copyThrough(sftp, source, target, size);
    await target.setAttributes({ size });
    await target.flush();
  } finally {
    source.close().catch(() => {});
  }
}

async function finish(sftp: SFTPClient, draft: string, { place, how }: UnfinishedChange): Promise<void> {
  if (how === 'copy') {
    const target = await sftp.open(place, 'overwrite');
    await fillFromDraft(sftp, draft, target).finally(() => target.close());
    return;
  }
  const isThere = await sftp.lstat(place).then(
    () => true,
    () => false,
  );
  if (!isThere) await sftp.rename(draft, place);
  await sftp.remove(waitingPlace(draft)).catch(() => {});
}

const never = new AbortController().signal;

const copyThrough = (sftp: SFTPClient, source: OpenFile, target: OpenFile, size: number): Promise<void> =>
  readBlocks(source, size, { pace: sftp.pace, signal: never }, (position, pieces) =>
    target.write(position, Buffer.concat(pieces)),
  );

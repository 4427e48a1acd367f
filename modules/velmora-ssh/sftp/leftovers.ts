import type { Attributes } from './attributes.ts';
import { copyByCommand } from './by-command.ts';
import { removeDraft } from './draft.ts';
import { readBlocks } from './file-blocks.ts';
import { lookBehind, requireSame, requireSeen } from './inspect-file.ts';
import type { Leftovers, UnfinishedChange } from './noted-drafts.ts';
import type { OpenFile, SFTPClient } from './sftp-client.ts';

/** Where the old file waits while the draft takes its place, on a server that can't do both at once. */
export const waitingPlace = (draft: string): string => `${draft}-old`;

/** Mends what was cut off half-way, and removes the rest. What the server refuses stays as it is. */
export async function clearLeftovers(sftp: SFTPClient, leftovers: Leftovers): Promise<void> {
  await Promise.all(
    leftovers.list().map(async ([draft, unfinished]) => {
      try {
        if (unfinished) await mend(sftp, draft, unfinished);
        await removeDraft(sftp, draft);
      } catch {
        // What the server refuses stays there.
      }
      leftovers.leave(draft, sftp);
    }),
  );
}

/** In seconds, from the end of a draft to that of its copy, which a server completes alone. By a slow disk or line. */
const timeToCopy = (size = 0) => 15 + size / 1_000_000;

/** A complete draft and the file that it is copied into. */
export interface DraftCopy {
  draft: string;
  place: string;
  source: OpenFile;
  target: OpenFile;
  close(): void;
}

export async function openDraftCopy(sftp: SFTPClient, draft: string, place: string): Promise<DraftCopy> {
  const opening = [sftp.open(draft, 'read'), sftp.open(place, 'overwrite')] as const;
  const close = () => {
    for (const each of opening) each.then((file) => file.close()).catch(() => {});
  };
  try {
    const [source, target] = await Promise.all(opening);
    return { draft, place, source, target, close };
  } catch (error) {
    close();
    throw error;
  }
}

/** `write` gives the same content from here, for a server that can't copy. */
export async function copyDraft(
  sftp: SFTPClient,
  { draft, place, source, target }: DraftCopy,
  size: number,
  write = (to: OpenFile) => copyThrough(sftp, source, to, size),
): Promise<void> {
  if (sftp.copy) await sftp.copy(source, target);
  else if (!(await copyByCommand(sftp, draft, place))) await write(target);
  await Promise.all([target.setAttributes({ size }), target.flush()]);
}

/** A system takes away the right to run as a file's owner whenever somebody writes to it. */
export async function giveRightsBack(sftp: SFTPClient, file: OpenFile, old: Attributes): Promise<void> {
  const { mode = 0 } = old;
  if ((mode & 0o6000) === 0) return;
  await file.setAttributes({ mode }).catch((error) => {
    // The next connection does it.
    if (!sftp.isOpen()) throw error;
  });
}

/**
 * Undoes a move, and completes a copy that may have left a mix of the old content and the new. Whatever anybody has changed
 * since stays as it is: who wanted the new content has it still, and is asked.
 */
async function mend(sftp: SFTPClient, draft: string, { place, how, old }: UnfinishedChange): Promise<void> {
  requireSeen(place, await sftp.realPath(place), null, null);
  const away = waitingPlace(draft);
  const look = (path: string) => sftp.lstat(path).catch(() => null);
  const [there = null, waiting, complete] = await Promise.all([place, away, draft].map(look));
  if (how === 'move') {
    if (waiting) await (there ? sftp.remove(away) : sftp.rename(away, place));
    return;
  }
  const now = await lookBehind(sftp, place, there);
  if (!there || !now?.modTime || !complete?.modTime) return;
  // By the server's own clock. An older file is whole: the copy hadn't begun.
  const age = now.modTime - complete.modTime;
  if (age < 0 || age > timeToCopy(complete.size)) return;
  const copy = await openDraftCopy(sftp, draft, place);
  try {
    await requireSame(sftp, copy.target, place, there);
    const { size = 0 } = await copy.source.attributes();
    await copyDraft(sftp, copy, size);
    if (old && hasSameRights(now, old)) await giveRightsBack(sftp, copy.target, old);
  } finally {
    copy.close();
  }
}

/** But for the one that a change takes away. */
const hasSameRights = (one: Attributes, other: Attributes): boolean =>
  one.uid === other.uid &&
  one.gid === other.gid &&
  ((one.mode ?? 0) & 0o1777) === ((other.mode ?? 0) & 0o1777);

const never = new AbortController().signal;

const copyThrough = (sftp: SFTPClient, source: OpenFile, target: OpenFile, size: number): Promise<void> =>
  readBlocks(source, size, { pace: sftp.pace, signal: never }, (position, pieces) =>
    target.write(position, Buffer.concat(pieces)),
  );

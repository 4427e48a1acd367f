import { type FileHandle, open, statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import { type Failure, failureWords } from '#contract/failure.ts';
import type { ReplacedFile } from '#contract/ssh/sftp.ts';
import { replaceWhole, writeAt } from '#modules/velmora-files/whole-file.ts';
import type { DownloadedPart } from './downloaded-parts.ts';
import { moveBlocks, readBlocks, sizeOf } from './file-blocks.ts';
import { explained, fileFailure, localFailure } from './file-failure.ts';
import { inspectFile } from './inspect-file.ts';
import type { Leftovers } from './noted-drafts.ts';
import { replaceFile } from './replace-file.ts';
import type { OpenFile, SFTPClient } from './sftp-client.ts';
import type { TransferWatch } from './transfers.ts';

export interface FilePair {
  remotePath: string;
  localPath: string;
}

/**
 * The local file appears when it is complete. With `part`, what a lost connection leaves is kept, and the next call goes
 * on behind it.
 */
export async function downloadFile(
  sftp: SFTPClient,
  { remotePath, localPath }: FilePair,
  { signal, report }: TransferWatch,
  part?: DownloadedPart,
): Promise<void> {
  const { rights, ...version } = await inspectFile(sftp, remotePath);
  const { size } = version;
  const remote = await explained(sftp, remotePath, sftp.open(remotePath, 'read'));
  const download = async (draft: string) => {
    let received = (await part?.takeUp(version, draft)) ?? 0;
    let transferred = received;
    const largest = received + (await roomFor(draft));
    const requireRoom = (whole: number) => {
      if (whole > largest) throw fileFailure('ENOSPC', localPath);
    };
    requireRoom(size);
    report(transferred, size);
    /** Lengths of blocks that came before their turn, by position. */
    const early = new Map<number, number>();
    const receive = async (file: FileHandle) => {
      const options = { pace: sftp.pace, signal, from: received };
      const reading = readBlocks(remote, size, options, async (position, pieces) => {
        await writeAt(file, position, pieces);
        early.set(position, sizeOf(pieces));
        transferred += sizeOf(pieces);
        requireRoom(transferred);
        for (let length = early.get(received); length; length = early.get(received)) {
          early.delete(received);
          received += length;
        }
        report(transferred, Math.max(size, transferred));
      });
      await explained(sftp, remotePath, reading);
    };
    try {
      // A private key stays one, whoever else may look into the folder here.
      await withLocalFile(draft, received > 0 ? 'r+' : 'w', receive, rights | 0o600);
    } catch (error) {
      const isCutOff = signal.aborted
        ? signal.reason.message === failureWords.connectionClosed
        : !sftp.isOpen();
      if (isCutOff) await part?.keep(version, draft, received);
      throw error;
    }
  };
  try {
    await replaceWhole(localPath, download);
  } catch (error) {
    throw localFailure(error);
  } finally {
    remote.close().catch(() => {});
  }
}

/** Replaces a remote file of that name, once it is complete. */
export async function uploadFile(
  sftp: SFTPClient,
  { remotePath, localPath }: FilePair,
  { signal, report }: TransferWatch,
  leftovers: Leftovers,
  replaces: ReplacedFile,
): Promise<void> {
  const send = async (file: FileHandle) => {
    const { size } = await file.stat();
    report(0, size);
    const write = async (remote: OpenFile) => {
      let transferred = 0;
      await moveBlocks(size, { pace: sftp.pace, signal }, async (position, length) => {
        const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, position);
        if (bytesRead < length) throw new Error('The file became shorter while it was read.');
        await remote.write(position, buffer);
        transferred += length;
        report(transferred, size);
      });
    };
    try {
      await replaceFile(sftp, remotePath, leftovers, { size, write, replaces });
    } catch (error) {
      // An earlier try may have come this far, and only the answer was lost.
      const { code, message } = error as Failure;
      const isTaken = code === 'EEXIST' || message === failureWords.fileChanged;
      const isThere = isTaken && (await isSameFile(sftp, remotePath, file, signal));
      if (!isThere) throw error;
    }
  };
  try {
    await withLocalFile(localPath, 'r', send);
  } catch (error) {
    throw localFailure(error);
  }
}

async function isSameFile(sftp: SFTPClient, remotePath: string, local: FileHandle, signal: AbortSignal) {
  const [{ size }, there] = await Promise.all([local.stat(), sftp.stat(remotePath)]);
  if (there.size !== size) return false;
  const remote = await sftp.open(remotePath, 'read');
  let isSame = true;
  try {
    await readBlocks(remote, size, { pace: sftp.pace, signal }, async (position, pieces) => {
      const theirs = Buffer.concat(pieces);
      const { buffer } = await local.read(Buffer.alloc(theirs.length), 0, theirs.length, position);
      isSame &&= buffer.equals(theirs);
    });
  } finally {
    remote.close().catch(() => {});
  }
  return isSame;
}

/** In bytes. A file may have no end, or tell any size: what else runs on this machine keeps a part of the disk. */
async function roomFor(path: string): Promise<number> {
  const { blocks, bavail, bsize } = await statfs(dirname(path));
  // Some file systems don't tell.
  return blocks ? 0.95 * bavail * bsize : Number.POSITIVE_INFINITY;
}

async function withLocalFile(
  path: string,
  flags: string,
  use: (file: FileHandle) => Promise<void>,
  rights?: number,
) {
  const file = await open(path, flags, rights);
  try {
    await use(file);
  } finally {
    await file.close();
  }
}

import { rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { FileVersion } from '#contract/ssh/sftp.ts';
import { draftIn } from '#modules/velmora-files/whole-file.ts';

/** What lost connections have left of downloads on this machine, for as long as somebody may want the rest. */
export interface DownloadedParts {
  /** For the downloads of one transfer. */
  of(transferId: string): DownloadedPart;
  drop(transferId: string): Promise<void>;
}

export interface DownloadedPart {
  /** Moves what is there of this very version to `path`, and tells how many bytes it has. Drops any other. */
  takeUp(version: FileVersion, path: string): Promise<number>;
  /** Takes the file at `path` away, whose first bytes are there without a gap. */
  keep(version: FileVersion, path: string, received: number): Promise<void>;
}

export function createDownloadedParts(): DownloadedParts {
  const parts = new Map<string, FileVersion & { path: string; received: number }>();

  async function drop(transferId: string): Promise<void> {
    const part = parts.get(transferId);
    parts.delete(transferId);
    if (part) await rm(part.path, { force: true });
  }

  return {
    drop,
    of: (transferId) => ({
      async takeUp({ size, modTime }, path) {
        const part = parts.get(transferId);
        if (!part) return 0;
        if (part.size !== size || part.modTime !== modTime) {
          await drop(transferId);
          return 0;
        }
        parts.delete(transferId);
        await rename(part.path, path);
        return part.received;
      },
      async keep(version, path, received) {
        // Without a time nobody could tell later whether the file is still the same.
        if (version.modTime === 0 || received === 0) return;
        const kept = draftIn(dirname(path));
        await rename(path, kept);
        parts.set(transferId, { ...version, path: kept, received });
      },
    }),
  };
}

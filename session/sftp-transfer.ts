import type { ReplacedFile } from '#contract/ssh/sftp.ts';
import type { ManagedSSHSession } from './managed-session.ts';

export type PickedUpload = Pick<SFTPTransfer, 'id' | 'remotePath' | 'name' | 'total' | 'replaces'>;

/** Into the user's folder for downloads. */
export type WantedDownload = Pick<SFTPTransfer, 'id' | 'remotePath' | 'localPath' | 'name' | 'browser'>;

/** What has failed before, with what has changed since. */
export type RetriedTransfer = Pick<SFTPTransfer, 'id'> & Partial<Pick<SFTPTransfer, 'replaces' | 'browser'>>;

/**
 * A file that the user wants on the other side, until he has it there or knows why not. Every change makes a new record.
 */
export interface SFTPTransfer {
  readonly id: string;
  /** Files that were sent together have the same. They go one after the other, until one fails. */
  readonly row: string;
  /** What carries it. It may have ended. */
  readonly sessionId: string;
  /** Where that has led. */
  readonly server: {
    readonly name: string;
    readonly hostId: string;
    readonly way: ManagedSSHSession['way'];
    readonly zorvaneTarget: ManagedSSHSession['zorvaneTarget'];
  };
  readonly direction: 'download' | 'upload';
  /** For display. */
  readonly name: string;
  /**
   * The app's own copy, which goes with the record. Of a download it is an empty file until all of it is there. No path:
   * there is none, as the page that read the file is gone.
   */
  readonly localPath: string;
  readonly remotePath: string;
  /** By an upload. What has come since is left alone. */
  readonly replaces?: ReplacedFile;
  /** The browser on another machine that wants the download, too. */
  readonly browser?: string;
  /** Bytes. */
  readonly transferred: number;
  /** Bytes; 0 while unknown. */
  readonly total: number;
  readonly status: /** The page copies the file to the host. */
  'reading' | 'queued' | 'running' | 'cancelling' | 'completed' | 'failed';
  /** The user's text. While the file is still being read: why it won't go on by itself then. */
  readonly error: string | null;
  /** The user has heard how it has ended. */
  readonly isTold?: boolean;
}

export const isActiveSFTPTransfer = ({ status }: SFTPTransfer): boolean =>
  status !== 'completed' && status !== 'failed';

/** Those that the next host goes on with, in its order. */
export const leftTransfers = (list: readonly SFTPTransfer[]): SFTPTransfer[] =>
  list.toReversed().filter(({ status }) => status !== 'cancelling');

/** As the next host begins with it. */
export const leftTransfer = (transfer: SFTPTransfer): SFTPTransfer => ({
  ...transfer,
  transferred: 0,
  status: transfer.status === 'running' ? 'queued' : transfer.status,
});

/** `list` as the host gives it. What has failed takes those along that waited behind it. */
export const withThoseBehind = (list: readonly SFTPTransfer[], { id, row }: SFTPTransfer): SFTPTransfer[] =>
  list
    .slice(list.findIndex((each) => each.id === id))
    .filter((each) => each.row === row && each.error !== null);

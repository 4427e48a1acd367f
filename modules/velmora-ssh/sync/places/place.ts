import { createHash } from 'node:crypto';
import { createFailure, type Failure, failureWords, namedFailure } from '#contract/failure.ts';

/** The file that holds the newest snapshot. Only it is replaced by comparing. */
export const dataFile = 'sync.dat';

/** Sealed, 20,000 hosts with a key each take 12 MB, and a picture of the greatest size 11 MB. */
export const largestFile = 16 * 1024 * 1024;

/**
 * Where a user's devices meet: a folder in a storage service, with "sync.dat" and pictures in it. Names are paths below
 * the folder. One call at a time, reads aside.
 */
export interface Place {
  /**
   * Null only when the file is certainly absent: the app then fills the place with its own library. "unchanged" when it
   * still has the known mark. All else that the service answers is thrown.
   */
  read(name: string, knownMark?: string | null): Promise<CloudFile | 'unchanged' | null>;
  /**
   * Replaces the data file as a whole if it still has the mark (null: if there is still none), else throws
   * `versionConflict`. Resolves to the new mark, or to null where the service doesn't tell it.
   */
  replaceData(content: Buffer, expectedMark: string | null): Promise<string | null>;
  /** Writes any other file. Makes missing folders. */
  write(name: string, content: Buffer): Promise<void>;
  /** Of a folder: where it lies for this login. Rejects where that can't write there. */
  findFolder?(): Promise<string>;
  /** Ends its connections. It can still be used, and connects again. */
  close(): void;
}

export interface CloudFile {
  content: Buffer;
  /** Changes with the content: an ETag, the name of a git object, a digest. */
  mark: string;
}

/** Whether a read with the expected mark found what is to be replaced. */
export const isExpected = (found: CloudFile | 'unchanged' | null, expectedMark: string | null): boolean =>
  found === (expectedMark ? 'unchanged' : null);

/** A mark for services that have none of their own. */
export const digestOf = (content: Buffer): string =>
  `sha256:${createHash('sha256').update(content).digest('hex')}`;

export const isDigest = (mark: string): boolean => mark.startsWith('sha256:');

export const versionConflict = (): Failure => new Error(failureWords.syncConflict);

/** Never with the service's own text: it could hold an address with a login, or words that mean something else here. */
export const refusal = (status: number): Failure =>
  status === 507
    ? namedFailure('sync_place_full')
    : Object.assign(createFailure(`HTTP ${status}`, { code: 'http_status', values: { status } }), { status });

/** As long as the commits of others may get in the way of one. */
export const commitPatienceMs = 120_000;

export const pathParts = (path: string): string[] => path.split('/').filter(Boolean);

/** All that isn't plain is escaped: a signature is about the address as it is sent. */
export const inAddress = (parts: string[]): string =>
  parts.map((part) => encodeURIComponent(part).replace(/[!'()*]/g, escaped)).join('/');

const escaped = (letter: string): string => `%${letter.charCodeAt(0).toString(16).toUpperCase()}`;

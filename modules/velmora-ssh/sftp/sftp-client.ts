import type { TerminalEncoding } from '#contract/ssh/connection.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { createPace, type Pace } from '#modules/velmora-ssh/connection/pace.ts';
import type { CommandResult } from '#modules/velmora-ssh/run-command.ts';
import { runScript } from '#modules/velmora-ssh/run-script.ts';
import { runsNoScripts } from '#modules/velmora-ssh/start-reader.ts';
import { type Attributes, attributeFields, completedFrom, readAttributes } from './attributes.ts';
import { createFileNames } from './file-names.ts';
import { damagedAnswer, type Fields } from './packet.ts';
import { endOfFile, openSFTPChannel, StatusError } from './sftp-channel.ts';

/** The files of a server, request by request. Paths are text; a relative one begins at the home directory. */
export interface SFTPClient {
  isOpen(): boolean;
  /** For all transfers on this channel together. */
  readonly pace: Pace;
  /** Absolute, with links followed. The last part may be missing. */
  realPath(path: string): Promise<string>;
  /** Of what a link leads to. */
  stat(path: string): Promise<Attributes>;
  /** Of the link itself. */
  lstat(path: string): Promise<Attributes>;
  setAttributes(path: string, attributes: Attributes): Promise<void>;
  makeDirectory(path: string, attributes?: Attributes): Promise<void>;
  removeDirectory(path: string): Promise<void>;
  remove(path: string): Promise<void>;
  /** What happens to a file of the new name is up to the server; most refuse. */
  rename(from: string, to: string): Promise<void>;
  /** Puts a file in place of another in one step. Null where the server can't. */
  replace: ((from: string, to: string) => Promise<void>) | null;
  /** Writes a file's whole content over another, without a way through this machine. Null where the server can't. */
  copy: ((from: OpenFile, to: OpenFile) => Promise<void>) | null;
  /** The entries themselves, without "." and "..". `hear` gets them as they come, and may throw to give the rest up. */
  readDirectory(path: string, hear?: (some: DirectoryEntry[]) => void): Promise<DirectoryEntry[]>;
  /** Null when the server doesn't tell. */
  inspectDisk(path: string): Promise<{ id: number; freeBytes: number; isReadOnly: boolean } | null>;
  /** The attributes are those of a new file. */
  open(path: string, mode: OpenMode, attributes?: Attributes): Promise<OpenFile>;
  /** A script for what the protocol lacks. Its arguments are paths. Null: the server runs none. Rejects when it can't be asked. */
  run(script: string, paths: string[], timeout?: number): Promise<CommandResult | null>;
}

export interface DirectoryEntry {
  name: string;
  attributes: Attributes;
}

/** "create" fails when the file exists; "overwrite" leaves what lies behind the new content. */
export type OpenMode = 'read' | 'create' | 'overwrite';

export interface OpenFile {
  /** What the server calls it. */
  readonly handle: Buffer;
  /** In pieces, which follow each other. Gives less than was asked for only where the file ends. */
  read(position: number, length: number): Promise<Buffer[]>;
  write(position: number, bytes: Buffer): Promise<void>;
  attributes(): Promise<Attributes>;
  setAttributes(attributes: Attributes): Promise<void>;
  /** Returns when the content is on the disk, where the server can tell. */
  flush(): Promise<void>;
  close(): Promise<void>;
}

const ask = {
  open: 3,
  close: 4,
  read: 5,
  write: 6,
  lstat: 7,
  fstat: 8,
  setstat: 9,
  fsetstat: 10,
  opendir: 11,
  readdir: 12,
  remove: 13,
  mkdir: 14,
  rmdir: 15,
  realpath: 16,
  stat: 17,
  rename: 18,
  extended: 200,
} as const;

const openFlags: Record<OpenMode, number> = {
  read: 0x01,
  create: 0x02 | 0x08 | 0x20,
  overwrite: 0x02,
};

/** What every server takes in one request. */
const usualBlock = 32 * 1024;
const largestBlock = 255 * 1024;
/** A server that takes even less would cost more requests than it is worth. */
const smallestBlock = 4096;
/** Of an answer to one read: some servers give less than was asked for, but none gives single bytes. */
const mostPieces = 256;
/** Servers send a hundred names at a time, and some fill a packet. Many more would take the time of all sessions. */
const mostNames = 5000;
/** Names of a folder, in number and bytes. */
const mostEntries = 250_000;
const longestListing = 32 * 1024 * 1024;

/** Who doesn't wait for a free channel fails at once without one. */
export async function openSFTPClient(
  connection: Connection,
  encoding: TerminalEncoding,
  waits = true,
): Promise<SFTPClient> {
  const { extensions, isOpen, request, requestWork, keepDuring } = await openSFTPChannel(connection, waits);
  const names = createFileNames(encoding);
  const { encode } = names;

  const extended = (name: string, ...fields: Buffer[]) => request(ask.extended, Buffer.from(name), ...fields);
  const attributesOf = async (fields: Promise<Fields>) => readAttributes(await fields);
  const done = async (fields: Promise<Fields>) => void (await fields);

  async function largestTransfer(): Promise<number> {
    if (!extensions.has('limits@openssh.com')) return usualBlock;
    const limits = await extended('limits@openssh.com');
    limits.uint64(); // a whole packet
    const [read, write] = [limits.uint64(), limits.uint64()];
    return Math.max(smallestBlock, Math.min(read || usualBlock, write || usualBlock, largestBlock));
  }

  async function readSome(handle: Buffer): Promise<DirectoryEntry[] | null> {
    const fields = await orAtEnd(request(ask.readdir, handle));
    const told = fields?.uint32();
    // Some servers end with an empty answer.
    if (!fields || !told) return null;
    if (told > mostNames) throw new Error(damagedAnswer);
    const entries: DirectoryEntry[] = [];
    for (let count = told; count > 0; count--) {
      const name = names.decode(fields.bytes());
      const line = fields.bytes().toString('latin1', 0, 10);
      entries.push({ name, attributes: completedFrom(line, readAttributes(fields)) });
    }
    return entries;
  }

  async function readPart(handle: Buffer, position: number, length: number): Promise<Buffer[]> {
    const pieces: Buffer[] = [];
    for (let read = 0; read < length; ) {
      const fields = await orAtEnd(request(ask.read, handle, BigInt(position + read), length - read));
      const piece = fields?.bytes();
      if (!piece?.length) break;
      if (piece.length > length - read || pieces.length === mostPieces) throw new Error(damagedAnswer);
      // A piece keeps the whole answer in memory, whatever else the server has put in.
      pieces.push(fields?.isAtEnd() ? piece : Buffer.from(piece));
      read += piece.length;
    }
    return pieces;
  }

  /** Cuts what is asked for into what the server takes in one request. */
  function inParts<Value>(length: number, move: (start: number, length: number) => Promise<Value>) {
    const parts: Promise<Value>[] = [];
    for (let start = 0; start < length; start += block)
      parts.push(move(start, Math.min(block, length - start)));
    return Promise.all(parts);
  }

  function openFile(handle: Buffer): OpenFile {
    return {
      handle,
      async read(position, length) {
        const parts = await inParts(length, (start, size) => readPart(handle, position + start, size));
        return parts.flat();
      },
      async write(position, bytes) {
        await inParts(bytes.length, (start, size) =>
          request(ask.write, handle, BigInt(position + start), bytes.subarray(start, start + size)),
        );
      },
      attributes: () => attributesOf(request(ask.fstat, handle)),
      setAttributes: (attributes) => done(request(ask.fsetstat, handle, ...attributeFields(attributes))),
      async flush() {
        if (!extensions.has('fsync@openssh.com')) return;
        await requestWork(ask.extended, Buffer.from('fsync@openssh.com'), handle);
      },
      close: () => done(request(ask.close, handle)),
    };
  }

  const block = await largestTransfer();
  return {
    isOpen,
    pace: createPace(64 * block),
    async realPath(path) {
      const fields = await request(ask.realpath, encode(path));
      fields.uint32(); // one name
      return names.decode(fields.bytes());
    },
    stat: (path) => attributesOf(request(ask.stat, encode(path))),
    lstat: (path) => attributesOf(request(ask.lstat, encode(path))),
    setAttributes: (path, attributes) =>
      done(request(ask.setstat, encode(path), ...attributeFields(attributes))),
    makeDirectory: (path, attributes = {}) =>
      done(request(ask.mkdir, encode(path), ...attributeFields(attributes))),
    removeDirectory: (path) => done(request(ask.rmdir, encode(path))),
    remove: (path) => done(request(ask.remove, encode(path))),
    rename: (from, to) => done(request(ask.rename, encode(from), encode(to))),
    replace: extensions.has('posix-rename@openssh.com')
      ? (from, to) => done(extended('posix-rename@openssh.com', encode(from), encode(to)))
      : null,
    copy: extensions.has('copy-data')
      ? // From the beginning to the end, to the beginning.
        (from, to) =>
          done(requestWork(ask.extended, Buffer.from('copy-data'), from.handle, 0n, 0n, to.handle, 0n))
      : null,
    async readDirectory(path, hear) {
      const handle = (await request(ask.opendir, encode(path))).bytes();
      const entries = new Map<string, DirectoryEntry>();
      let told = 0;
      let length = 0;
      const isAtEnd = async () => {
        const some = await readSome(handle);
        for (const entry of some ?? []) {
          told++;
          length += entry.name.length;
          // Anything else could lead out of the folder.
          if (isName(entry.name)) entries.set(entry.name, entry);
        }
        if (told > mostEntries || length > longestListing)
          throw new Error('The folder holds more than can be shown.');
        if (some) hear?.(some);
        return some === null;
      };
      try {
        // An answer holds a hundred names or so: over a long way, ask for the next ones before it is here.
        for (let count = 4; ; count = Math.min(count * 4, 64)) {
          const ends = await Promise.all(Array.from({ length: count }, isAtEnd));
          if (ends.includes(true)) break;
        }
      } finally {
        request(ask.close, handle).catch(() => {});
      }
      return [...entries.values()];
    },
    async inspectDisk(path) {
      if (!extensions.has('statvfs@openssh.com')) return null;
      const fields = await extended('statvfs@openssh.com', encode(path));
      const [, unit = 0, , , available = 0, , , , id = 0, flags = 0] = Array.from(
        { length: 11 },
        fields.uint64,
      );
      return { id, freeBytes: unit * available, isReadOnly: (flags & 1) === 1 };
    },
    async open(path, mode, attributes = {}) {
      const fields = await request(ask.open, encode(path), openFlags[mode], ...attributeFields(attributes));
      return openFile(fields.bytes());
    },
    run: (script, paths, timeout) =>
      keepDuring(() => runScript(connection, script, paths.map(encode), { timeout, encoding })).catch(
        (error) => {
          if (runsNoScripts(error)) return null;
          throw error;
        },
      ),
  };
}

/** Many times as long as any file system allows. */
const longestName = 4096;

const isName = (name: string) =>
  !['', '.', '..'].includes(name) && name.length <= longestName && !/[/\0]/.test(name);

async function orAtEnd(fields: Promise<Fields>): Promise<Fields | null> {
  try {
    return await fields;
  } catch (error) {
    if (error instanceof StatusError && error.status === endOfFile) return null;
    throw error;
  }
}

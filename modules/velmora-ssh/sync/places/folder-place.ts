import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { namedFailure } from '#contract/failure.ts';
import { type CloudFile, dataFile, digestOf, type Place, versionConflict } from './place.ts';

/** What FTP and SFTP have in common. Names are paths below the sync folder. */
export interface RemoteFolder {
  /** Names in the folder, [] where it is certainly missing. */
  list(): Promise<string[]>;
  /** Null when it can't be read, for whatever reason. */
  read(name: string): Promise<Buffer | null>;
  /** Makes missing folders. Rejects unless all of the content has arrived. */
  write(name: string, content: Buffer): Promise<void>;
  /** False when it exists. */
  makeFolder(name: string): Promise<boolean>;
  /** In one step; false when the server refuses to replace a file. */
  replace(from: string, to: string): Promise<boolean>;
  rename(from: string, to: string): Promise<void>;
  remove(name: string): Promise<void>;
  removeFolder(name: string): Promise<void>;
  /** Changes with the file; cheap. Null when the server can't tell. */
  stamp(name: string): Promise<string | null>;
  /** As `findFolder` of `Place`. */
  findFolder?(): Promise<string>;
  close(): void;
}

const oldFile = `${dataFile}.old`;
const draftName = 'sync.draft-';
const turnName = 'sync.turn-';

/**
 * After that, whoever has the right to replace a version counts as gone. He himself gives up after half of it, which is
 * enough to read the file at 20 kB a second.
 */
const turnMs = (size: number): number => 60_000 + size / 10;
const mostTurns = 3;
/** A stamp counts in seconds: a file can change twice in one, and servers' clocks can be set back. */
const settleMs = 3000;
const trustMs = 600_000;
const draftLifeMs = 2 * 24 * 3_600_000;

interface KnownFile extends CloudFile {
  stamp: string;
  firstSeen: number;
  /** When it was last read whole. */
  checked: number;
}

/**
 * Neither protocol can compare and replace. What both can do is make a folder that only one device gets: it stands for
 * the right to replace one version of the file.
 */
export function createFolderPlace(folder: RemoteFolder): Place {
  let known: KnownFile | null = null;
  let isTidy = false;

  async function readData(): Promise<CloudFile | null> {
    for (let missing = 0, unreadable = 0; ; ) {
      const content = (await folder.read(dataFile)) ?? (await folder.read(oldFile));
      if (content) return { content, mark: digestOf(content) };
      // "Not found" and "not allowed" look the same, so only lists prove that there is nothing.
      const names = await folder.list();
      if (!names.includes(dataFile) && !names.includes(oldFile)) missing++;
      else if (++unreadable === 5) throw namedFailure('sync_file_unreadable');
      if (missing === 3) return null;
      await sleep(50);
    }
  }

  async function readKnown(knownMark: string): Promise<CloudFile | 'unchanged' | null> {
    const stamp = await folder.stamp(dataFile);
    const began = performance.now();
    const isSame = known !== null && stamp !== null && known.stamp === stamp && known.mark === knownMark;
    const isSettled = known && known.checked - known.firstSeen > settleMs && began - known.checked < trustMs;
    if (isSame && isSettled) return 'unchanged';
    const found = await readData();
    const firstSeen = isSame && known ? known.firstSeen : began;
    known = found && stamp ? { ...found, stamp, firstSeen, checked: began } : null;
    return found?.mark === knownMark ? 'unchanged' : found;
  }

  async function takeTurn(expectedMark: string | null, size: number) {
    const names: string[] = [];
    while (names.length < mostTurns) {
      const name = `${turnsOf(expectedMark)}-${names.length}`;
      names.push(name);
      const deadline = performance.now() + turnMs(size);
      while (performance.now() < deadline) {
        if (await folder.makeFolder(name)) return { names, until: performance.now() + turnMs(size) / 2 };
        // Another device replaces this version just now, or has broken off.
        await sleep(50 + Math.random() * 200);
        if (((await readData())?.mark ?? null) !== expectedMark) throw versionConflict();
      }
    }
    throw namedFailure('sync_folder_closed');
  }

  async function putInPlace(draft: string, file: string): Promise<void> {
    if (await folder.replace(draft, file)) return;
    const old = `${file}.old`;
    // Readers who meet the gap take the old file. A device may have left it that way for good.
    if (await folder.read(file)) {
      await folder.remove(old).catch(() => {});
      await folder.rename(file, old);
    }
    await folder.rename(draft, file);
    await folder.remove(old).catch(() => {});
  }

  /** Takes away what devices that broke off have left. */
  async function tidy(mark: string): Promise<void> {
    if (isTidy) return;
    isTidy = true;
    for (const name of await folder.list()) {
      const isOldDraft = name.startsWith(draftName) && Date.now() - Number(name.split('-')[1]) > draftLifeMs;
      if (isOldDraft) await folder.remove(name);
      if (name.startsWith(turnName) && !name.startsWith(turnsOf(mark))) await folder.removeFolder(name);
    }
  }

  return {
    async read(name, knownMark) {
      if (name === dataFile) return knownMark ? readKnown(knownMark) : readData();
      const content = await folder.read(name);
      return content && { content, mark: digestOf(content) };
    },

    async replaceData(content, expectedMark) {
      const own = `${draftName}${Date.now()}-${randomUUID()}`;
      let turn: string[] = [];
      try {
        await folder.write(own, content);
        const { names, until } = await takeTurn(expectedMark, content.length);
        turn = names;
        if (((await readData())?.mark ?? null) !== expectedMark) throw versionConflict();
        if (performance.now() > until) throw namedFailure('sync_place_slow');
        await putInPlace(own, dataFile);
      } catch (error) {
        await folder.remove(own).catch(() => {});
        throw error;
      } finally {
        for (const name of turn) await folder.removeFolder(name).catch(() => {});
      }
      const mark = digestOf(content);
      await tidy(mark).catch(() => {});
      return mark;
    },

    async write(name, content) {
      const part = `${name}.part`;
      await folder.write(part, content);
      await putInPlace(part, name);
    },

    ...(folder.findFolder && { findFolder: folder.findFolder }),
    close: () => folder.close(),
  };
}

const turnsOf = (mark: string | null): string => turnName + (mark?.slice(7, 23) ?? 'first');

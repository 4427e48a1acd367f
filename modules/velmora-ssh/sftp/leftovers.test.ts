/*
 * Lays out on disk what a cut-off change leaves behind, then checks what the next connection to
 * the lab's `sshd` makes of it. `connectAfter` writes the file, the draft and the note about them,
 * lets an engine list the home folder, closes it and hands back the paths. Two tables of cases
 * feed it different ages, contents and modes. All cases share one server, so each works in a
 * folder named after itself.
 */
import {
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine } from '#lab/lab-engine.ts';
import type { Attributes } from './attributes.ts';

const user = 4242;
const draftedAt = 1_700_000_000;
/** What stands at a place, and when it was written, in seconds from the end of the draft. */
type Found = [content: string, age: number] | null;

describe.skipIf(!labWorksHere)('a change that was cut off hours ago', () => {
  let lab: Lab;
  let port: string;
  beforeAll(async () => {
    lab = await openLab();
    port = await lab.start('sshd');
  });
  afterAll(() => lab?.close());

  interface CutOff {
    place: Found;
    waiting?: Found;
    /** Of the file at the place. */
    mode?: number;
    old?: Attributes;
  }

  /** Gives the file's folder and path once the next connection has tidied up. */
  async function connectAfter(
    name: string,
    how: 'copy' | 'move',
    { place, waiting = null, ...left }: CutOff,
  ) {
    const remote = join(lab.folder, 'home', name);
    const folder = join(lab.folder, 'app', name);
    const drafts = join(remote, '.1.velmora-draft');
    mkdirSync(folder, { recursive: true });
    mkdirSync(drafts, { recursive: true });
    for (const each of [remote, drafts]) chownSync(each, user, user);
    const put = (path: string, found: Found) => {
      if (!found) return;
      writeFileSync(path, found[0]);
      chownSync(path, user, user);
      // Comes after the write, which would set the time to now. `mend` goes by the difference
      // between this time and the draft's.
      utimesSync(path, draftedAt + found[1], draftedAt + found[1]);
    };
    put(join(remote, 'file'), place);
    if (left.mode) chmodSync(join(remote, 'file'), left.mode);
    put(join(drafts, 'draft'), ['new', 0]);
    put(join(drafts, 'draft-old'), waiting);
    const home = `/home/tester/${name}`;
    const noted = { [`${home}/.1.velmora-draft/draft`]: { place: `${home}/file`, how, old: left.old } };
    // Has to be there before the engine is made, as `createNotedDrafts` reads it just once. The
    // key `host` must match the `hostId` below.
    writeFileSync(join(folder, 'drafts.json'), JSON.stringify({ host: noted }));

    const { engine, open } = createLabEngine({ folder });
    await engine.listSFTPDirectory(await open(port, { notificationPurpose: 'sftp', hostId: 'host' }), '~');
    await engine.close();
    return { remote, path: join(remote, 'file') };
  }

  // For a copy, the age decides: 2 seconds lies within the 15 or so that `timeToCopy` allows for
  // three bytes, -60 means that the copy hadn't begun, and 3600 is too late to be its work. For a
  // move, a waiting file is renamed back if the place is empty, and removed if it is taken.
  test.each<[string, 'copy' | 'move', CutOff, string | null]>([
    ['is completed where it has left a mix', 'copy', { place: ['new and rest', 2] }, 'new'],
    ['that had not begun is dropped', 'copy', { place: ['old', -60] }, 'old'],
    ['leaves alone what somebody has written since', 'copy', { place: ['theirs', 3600] }, 'theirs'],
    ['brings no file back that somebody has deleted since', 'copy', { place: null }, null],
    ['gives the old file its place back', 'move', { place: null, waiting: ['old', -60] }, 'old'],
    ['that only lacked its end is done', 'move', { place: ['new', 0], waiting: ['old', -60] }, 'new'],
    ['moves nothing where somebody has deleted the file', 'move', { place: null }, null],
  ])('%s (%s)', async (name, how, left, expected) => {
    const { remote, path } = await connectAfter(name, how, left);
    expect(existsSync(path) ? readFileSync(path, 'utf8') : null).toBe(expected);
    expect(readdirSync(remote)).toEqual(expected === null ? [] : ['file']);
  });

  // `hasSameRights` compares owner, group and the bits in 0o1777. In the first case they agree,
  // with 0o750 on both sides, so the mode becomes 0o4750. A mode of 0o700 against 0o750, or owner
  // 4242 against 0, leaves it alone.
  test.each([
    ['the file as it was', 0o750, { uid: user, gid: user, mode: 0o104750 }, 0o4750],
    ['what somebody has closed since', 0o700, { uid: user, gid: user, mode: 0o104750 }, 0o700],
    ["what was somebody else's", 0o750, { uid: 0, gid: user, mode: 0o104750 }, 0o750],
  ])('gives the right to run as its owner back to %s', async (name, mode, old, expected) => {
    const { path } = await connectAfter(name, 'copy', { place: ['new and rest', 2], mode, old });
    expect([readFileSync(path, 'utf8'), statSync(path).mode & 0o7777]).toEqual(['new', expected]);
  });
});

import {
  chownSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine } from '#lab/lab-engine.ts';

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

  test.each<[string, 'copy' | 'move', { place: Found; waiting?: Found }, string | null]>([
    ['is completed where it has left a mix', 'copy', { place: ['new and rest', 2] }, 'new'],
    ['that had not begun is dropped', 'copy', { place: ['old', -60] }, 'old'],
    ['leaves alone what somebody has written since', 'copy', { place: ['theirs', 3600] }, 'theirs'],
    ['brings no file back that somebody has deleted since', 'copy', { place: null }, null],
    ['gives the old file its place back', 'move', { place: null, waiting: ['old', -60] }, 'old'],
    ['that only lacked its end is done', 'move', { place: ['new', 0], waiting: ['old', -60] }, 'new'],
    ['moves nothing where somebody has deleted the file', 'move', { place: null }, null],
  ])('%s (%s)', async (name, how, { place, waiting = null }, expected) => {
    const remote = join(lab.folder, 'home', name);
    const folder = join(lab.folder, 'app', name);
    const drafts = join(remote, '.1.velmora-draft');
    mkdirSync(folder, { recursive: true });
    mkdirSync(drafts, { recursive: true });
    for (const each of [remote, drafts]) chownSync(each, 4242, 4242);
    const put = (path: string, found: Found) => {
      if (!found) return;
      writeFileSync(path, found[0]);
      chownSync(path, 4242, 4242);
      utimesSync(path, draftedAt + found[1], draftedAt + found[1]);
    };
    put(join(remote, 'file'), place);
    put(join(drafts, 'draft'), ['new', 0]);
    put(join(drafts, 'draft-old'), waiting);
    const home = `/home/tester/${name}`;
    const noted = { [`${home}/.1.velmora-draft/draft`]: { place: `${home}/file`, how } };
    writeFileSync(join(folder, 'drafts.json'), JSON.stringify({ host: noted }));

    const { engine, open } = createLabEngine({ folder });
    await engine.listSFTPDirectory(await open(port, { notificationPurpose: 'sftp', hostId: 'host' }), '~');
    const path = join(remote, 'file');
    expect(existsSync(path) ? readFileSync(path, 'utf8') : null).toBe(expected);
    expect(readdirSync(remote)).toEqual(expected === null ? [] : ['file']);
    await engine.close();
  });
});

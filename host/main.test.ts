import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeAll, expect, test } from 'vitest';

let folder: string;
const running = new Set<ChildProcess>();

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'velmora-main-'));
});

afterAll(async () => {
  for (const child of running) child.kill('SIGKILL');
  await rm(folder, { recursive: true });
});

function start(dataFolder = folder) {
  const env = { VELMORA_DATA: dataFolder, VELMORA_PORT: '0', VELMORA_OPEN: '0', VELMORA_KEYRING: '0' };
  const child = spawn(process.execPath, [join(import.meta.dirname, 'main.ts')], {
    env: { ...process.env, ...env },
  });
  running.add(child);
  const ended = once(child, 'close').then(([code]) => {
    running.delete(child);
    return code;
  });
  let errors = '';
  child.stderr.on('data', (text) => {
    errors += text;
  });
  const address = once(child.stdout, 'data').then(([line]) => String(line).trim());
  return { child, address, ended, errors: () => errors };
}

test('a second start shows the way to the first, and a killed host is no obstacle', async () => {
  const first = start();
  const address = await first.address;
  expect(address).toMatch(/^http:\/\/localhost:\d+\/enter\/\S+$/);
  expect((await stat(folder)).mode & 0o777).toBe(0o700);

  // The terminal was closed.
  first.child.kill('SIGHUP');
  const second = start();
  expect(await second.ended).toBe(1);
  expect(second.errors()).toMatch(new RegExp(`already running.* kill ${first.child.pid}$`, 'm'));
  const wayIn = await second.address;
  expect(new URL(wayIn).origin).toBe(new URL(address).origin);
  expect((await fetch(wayIn, { redirect: 'manual' })).headers.get('clear-site-data')).toContain('storage');

  first.child.kill('SIGKILL');
  await first.ended;
  const third = start();
  await third.address;
  third.child.kill('SIGTERM');
  expect(await third.ended).toBe(0);
});

test('of two starts at once, the second shows the way to the first', async () => {
  const library = await mkdtemp(join(folder, 'two-'));
  const starts = [start(library), start(library)];
  const [one = '', other = ''] = await Promise.all(starts.map(({ address }) => address));
  expect(new URL(one).origin).toBe(new URL(other).origin);
  expect([one, other]).toEqual([expect.stringContaining('/enter/'), expect.stringContaining('/enter/')]);
  expect(await Promise.race(starts.map(({ ended }) => ended))).toBe(1);
});

test('a folder with other things in it is left alone, and so is a later library', async () => {
  const other = await mkdtemp(join(folder, 'other-'));
  await writeFile(join(other, 'letter.txt'), '');
  const { ended, errors } = start(other);
  expect(await ended).toBe(1);
  expect(errors()).toContain('other files');

  const moved = await mkdtemp(join(folder, 'moved-'));
  await writeFile(join(moved, 'velmora-v1.db'), '');
  const { child, address, ended: closed } = start(moved);
  expect(await address).toContain('/enter/');
  child.kill();
  await closed;

  const library = join(moved, 'velmora-v1.db');
  const database = new DatabaseSync(library);
  database.exec('PRAGMA user_version = 1000');
  database.close();
  const content = await readFile(library);
  const older = start(moved);
  expect(await older.ended).toBe(1);
  expect(older.errors()).toContain('later version');
  expect(await readFile(library)).toEqual(content);
});

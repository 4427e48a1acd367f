import { randomBytes } from 'node:crypto';
import {
  chmodSync,
  chownSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { SFTPTransferProgress } from '#contract/ssh/sftp.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine, type HostConfig } from '#lab/lab-engine.ts';

const folder = mkdtempSync(join(tmpdir(), 'velmora-engine-'));
const { engine, open } = createLabEngine({ folder });
const forFiles: Partial<HostConfig> = { notificationPurpose: 'sftp', hostId: 'files' };
const large = randomBytes(30_000_000);
const other = randomBytes(large.length);

describe.skipIf(!labWorksHere)('a transfer', () => {
  let lab: Lab;
  let port: string;
  let remote: string;
  let local: string;
  let progress: SFTPTransferProgress[];
  engine.listen('onSFTPTransferProgress', (event) => progress.push(event));

  beforeAll(async () => {
    lab = await openLab();
    port = await lab.start('sshd');
    remote = join(lab.folder, 'home/remote');
    local = join(lab.folder, 'local folder');
  });
  beforeEach(() => {
    progress = [];
    for (const folder of [remote, local]) {
      rmSync(folder, { recursive: true, force: true });
      mkdirSync(folder);
      writeFileSync(join(folder, 'large'), large);
      writeFileSync(join(folder, 'old'), 'old');
    }
    chown(remote);
  });
  afterAll(async () => {
    await engine.close();
    await lab?.close();
    rmSync(folder, { recursive: true });
  });

  const uri = (name: string) => pathToFileURL(join(local, name)).href;
  const download = (id: string, name: string, to: string) =>
    engine.downloadSFTPFileWithProgress(id, 'transfer', `~/remote/${name}`, uri(to));
  const upload = (id: string, name: string, to: string) =>
    engine.uploadSFTPFileWithProgress(id, 'transfer', uri(name), `~/remote/${to}`);
  /** Resolves with the first report of something transferred. */
  const hasBegun = () =>
    new Promise<void>((resolve) => {
      const unlisten = engine.listen('onSFTPTransferProgress', ({ transferred }) => {
        if (!transferred) return;
        unlisten();
        resolve();
      });
    });
  const directions = [
    ['download', download, () => local],
    ['upload', upload, () => remote],
  ] as const;

  test.each(directions)('(%s) brings a file whole and tells how far it is', async (_, transfer, to) => {
    const id = await open(port, forFiles);
    const started = performance.now();
    await transfer(id, 'large', 'old');
    const time = performance.now() - started;
    expect(readFileSync(join(to(), 'old')).equals(large)).toBe(true);
    expect(readdirSync(to()).sort()).toEqual(['large', 'old']);

    const total = large.length;
    expect(progress[0]).toEqual({ transferId: 'transfer', status: 'running', transferred: 0, total });
    expect(progress.at(-1)).toEqual({ ...progress[0], status: 'completed', transferred: total });
    expect(progress.length).toBeLessThan(3 + time / 100);
    const amounts = progress.map(({ transferred }) => transferred);
    expect(amounts).toEqual(amounts.toSorted((first, second) => first - second));
    await engine.disconnect(id);
  });

  test('lets nobody else on this machine read what he could not read on the server', async () => {
    const id = await open(port, forFiles);
    chmodSync(join(remote, 'old'), 0o600);
    await download(id, 'old', 'key');
    await download(id, 'large', 'large');
    const rights = ['key', 'large'].map((name) => statSync(join(local, name)).mode & 0o777);
    expect(rights).toEqual([0o600, 0o666 & ~process.umask()]);
    await engine.disconnect(id);
  });

  test('shares the only channel that a server allows, without waiting for another', async () => {
    const single = await lab.start('sshd.single', { env: { LAB_SSHD: 'MaxSessions=1' } });
    const id = await open(single, forFiles);
    await engine.listSFTPDirectory(id, '~');
    const started = performance.now();
    await download(id, 'old', 'new');
    expect(performance.now() - started).toBeLessThan(9000);
    await engine.disconnect(id);
  });

  test('leaves its channel to other tools while nobody needs it', async () => {
    const narrow = await lab.start('sshd.narrow', { env: { LAB_SSHD: 'MaxSessions=2' } });
    const id = await open(narrow);
    for (let round = 0; round < 2; round++) {
      await download(id, 'old', 'new');
      expect(await engine.detectOS(id)).toMatch(/\w/);
    }
    await engine.disconnect(id);
  });

  test.each(directions)('(%s) that is cancelled leaves everything as it was', async (_, transfer, to) => {
    const id = await open(await lab.start('delay'), forFiles);
    const begun = hasBegun();
    const running = transfer(id, 'large', 'old');
    await begun;
    const before = progress.length;
    expect(await engine.cancelSFTPTransfer('transfer')).toBe(true);
    await expect(running).rejects.toThrow(/^cancelled$/);
    expect(progress.slice(before).map(({ status }) => status)).toEqual(['cancelled']);
    expect(await engine.cancelSFTPTransfer('transfer')).toBe(false);
    expect(readdirSync(to()).sort()).toEqual(['large', 'old']);
    expect(readFileSync(join(to(), 'old'), 'utf8')).toBe('old');
    await engine.disconnect(id);
  });

  test.each([
    ...directions,
    [
      'write',
      (id: string) =>
        engine.writeSFTPFile(id, '~/remote/old', large.subarray(0, 8_000_000).toString('base64')),
      () => remote,
    ] as const,
  ])('(%s) that is cut off keeps the old file, and its rest goes later', async (name, transfer, to) => {
    const id = await open(await lab.start('delay', { env: { LAB_RTT: '200' } }), forFiles);
    const failure = expect(transfer(id, 'large', 'old')).rejects.toThrow('connection closed');
    await vi.waitFor(() => expect(readdirSync(to())).toHaveLength(3), { timeout: 20_000, interval: 5 });
    await lab.stop('delay');
    await failure;
    expect(readFileSync(join(to(), 'old'), 'utf8')).toBe('old');
    if (name !== 'write') expect(progress.at(-1)).toMatchObject({ status: 'failed' });
    await engine.cancelSFTPTransfer('transfer');

    const next = await open(port, forFiles);
    const { entries } = await engine.listSFTPDirectory(next, '~/remote');
    expect(entries).toHaveLength(2);
    expect(readdirSync(to()).sort()).toEqual(['large', 'old']);
    await engine.disconnect(next);
  });

  const replaceLarge = () => {
    writeFileSync(join(remote, 'large'), other);
    utimesSync(join(remote, 'large'), 1, 1);
  };
  test.each([
    ['goes on where it was', () => {}, true],
    ['begins anew when the file has changed', replaceLarge, false],
  ])('that is cut off %s', async (_, change, goesOn) => {
    const id = await open(await lab.start('delay'), forFiles);
    const begun = hasBegun();
    const failure = expect(download(id, 'large', 'old')).rejects.toThrow('connection closed');
    await begun;
    await lab.stop('delay');
    await failure;

    change();
    const next = await open(port, forFiles);
    progress = [];
    await download(next, 'large', 'old');
    expect(progress[0]?.transferred).toEqual(goesOn ? expect.toSatisfy((amount) => amount > 0) : 0);
    expect(readFileSync(join(local, 'old')).equals(readFileSync(join(remote, 'large')))).toBe(true);
    expect(readdirSync(local).sort()).toEqual(['large', 'old']);
    await engine.disconnect(next);
  });

  test.each(['new', 'old'])(
    'to a file that is %s leaves nothing behind when the app is killed',
    async (to) => {
      const id = await open(await lab.start('delay'), { ...forFiles, hostId: 'killed' });
      const begun = hasBegun();
      const failure = expect(upload(id, 'large', to)).rejects.toThrow('connection closed');
      await begun;
      const next = createLabEngine({ folder });
      await lab.stop('delay');
      expect(readdirSync(remote)).toHaveLength(3);
      const session = await next.open(port, { ...forFiles, hostId: 'killed' });
      await next.engine.listSFTPDirectory(session, '~');
      expect(readdirSync(remote).sort()).toEqual(['large', 'old']);
      await next.engine.close();
      await failure;
    },
  );

  test('of a new file never replaces another, and counts as done where it has arrived before', async () => {
    const id = await open(port, forFiles);
    const uploadNew = (name: string, to: string) =>
      engine.uploadSFTPFileWithProgress(id, 'transfer', uri(name), `~/remote/${to}`, null);
    await uploadNew('large', 'new');
    await uploadNew('large', 'new');
    writeFileSync(join(local, 'other'), other);
    for (const name of ['other', 'old'])
      await expect(uploadNew(name, 'new')).rejects.toThrow(/^already exists$/);
    expect(readFileSync(join(remote, 'new')).equals(large)).toBe(true);
    expect(readdirSync(remote).sort()).toEqual(['large', 'new', 'old']);
    await engine.disconnect(id);
  });

  test('replaces the file that its user has seen, and no newer one', async () => {
    const id = await open(await lab.start('delay'), forFiles);
    const replace = async (name: string) => {
      const { entries } = await engine.listSFTPDirectory(id, '~/remote');
      const { size = 0, modTime = 0 } = entries.find((each) => each.name === 'old') ?? {};
      return () =>
        engine.uploadSFTPFileWithProgress(id, 'transfer', uri(name), '~/remote/old', { size, modTime });
    };
    const theirs = () => writeFileSync(join(remote, 'old'), 'theirs');
    const isLeft = () => {
      expect(readFileSync(join(remote, 'old'), 'utf8')).toBe('theirs');
      expect(readdirSync(remote).sort()).toEqual(['large', 'old']);
    };

    const before = await replace('large');
    theirs();
    await expect(before()).rejects.toThrow('changed since');
    isLeft();
    const during = await replace('large');
    const begun = hasBegun();
    const failure = expect(during()).rejects.toThrow('changed since');
    await begun;
    theirs();
    utimesSync(join(remote, 'old'), 1, 1);
    await failure;
    isLeft();

    const twice = await replace('large');
    await twice();
    // As after a lost answer.
    await twice();
    expect(readFileSync(join(remote, 'old')).equals(large)).toBe(true);
    await engine.disconnect(id);
  });

  test('ends with its session, and tidies up before', async () => {
    const id = await open(await lab.start('delay'), forFiles);
    const begun = hasBegun();
    const failure = expect(upload(id, 'large', 'old')).rejects.toThrow('connection closed');
    await begun;
    await engine.disconnect(id);
    expect(progress.at(-1)).toMatchObject({ status: 'failed', message: 'connection closed' });
    await failure;
    expect(readdirSync(remote).sort()).toEqual(['large', 'old']);
  });

  test('fails with the reason, and reads files without a size', async () => {
    const id = await open(port, forFiles);
    await engine.downloadSFTPFileWithProgress(id, 'transfer', '/proc/version', uri('version'));
    expect(readFileSync(join(local, 'version'), 'utf8')).toMatch(/^Linux/);
    expect(atob(await engine.readSFTPFile(id, '/sys/kernel/fscaps'))).toBe('1\n');
    await expect(download(id, 'cancelled.txt', 'new')).rejects.toThrow(/^no such file$/);
    await expect(upload(id, 'cancelled.txt', 'new')).rejects.toThrow(/^[^']*no such file[^']*$/);
    await expect(upload(id, 'large', '')).rejects.toThrow('is a directory');
    expect(progress.map(({ status }) => status)).not.toContain('cancelled');
    expect(readdirSync(local).sort()).toEqual(['large', 'old', 'version']);
    await engine.disconnect(id);
  });
});

function chown(folder: string): void {
  for (const path of [folder, join(folder, 'large'), join(folder, 'old')]) chownSync(path, 4242, 4242);
}

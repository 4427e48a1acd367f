import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  chownSync,
  existsSync,
  lchownSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import type { SFTPEntry } from '#contract/ssh/sftp.ts';
import { insideOf, mountSmallDisk } from '#lab/inside-lab.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine } from '#lab/lab-engine.ts';

const { engine, open } = createLabEngine();
const user = 4242;
const program = '/usr/lib/openssh/sftp-server -P posix-rename,fsync,limits,statvfs';
const original = String.raw`\"$SSH_ORIGINAL_COMMAND\"`;
const withoutCopies = `[ ${original} = internal-sftp ] && exec ${program},copy-data; eval ${original}`;

describe.skipIf(!labWorksHere)('the files of a server', () => {
  let lab: Lab;
  let home: string;
  const ids: Record<string, string> = {};

  beforeAll(async () => {
    lab = await openLab();
    home = join(lab.folder, 'home');
    // Its programs speak German where they can.
    const env = { LAB_SSHD: 'SetEnv LANGUAGE=de' };
    for (const name of ['sshd', 'dropbear'])
      ids[name] = await open(await lab.start(name, { env }), { notificationPurpose: 'sftp' });
    ids.gbk = await open(await lab.start('sshd'), { notificationPurpose: 'sftp', encoding: 'gbk' });
    for (const [name, command] of Object.entries({
      plain: program,
      'without copies': withoutCopies,
      'plain without copies': `${program},copy-data`,
    }))
      ids[name] = await open(await lab.start('sshd'), loginWith(command));
  });
  afterAll(async () => {
    await engine.close();
    await lab?.close();
  });

  /** The login with a key for which the server runs this in place of its SFTP. */
  function loginWith(command: string) {
    const [privateKey, publicKey] = ['keys/ecdsa', 'keys/ecdsa.pub'].map((name) =>
      readFileSync(join(lab.folder, name), 'utf8'),
    ) as [string, string];
    const file = join(home, '.ssh/authorized_keys');
    const others = readFileSync(file, 'utf8')
      .split('\n')
      .filter((line) => !line.includes(publicKey.trim()));
    writeFileSync(file, [`command="${command}" ${publicKey.trim()}`, ...others].join('\n'));
    const login = { authMethod: 'privateKey', password: null, privateKey, passphrase: null } as const;
    return { notificationPurpose: 'sftp', ...login } as const;
  }

  /** A folder of the user's with these files; a name that ends in "/" makes a folder. */
  function makeFolder(name: string, files: Record<string, string> = {}): string {
    const folder = join(home, name);
    const paths = Object.keys(files).map((file) => join(folder, file));
    for (const path of [`${folder}/`, ...paths]) {
      if (path.endsWith('/')) mkdirSync(path, { recursive: true });
      else writeFileSync(path, files[path.slice(folder.length + 1)] as string);
      chownSync(path, user, user);
    }
    return folder;
  }
  const list = (id: string | undefined, path: string) => engine.listSFTPDirectory(id as string, path);
  const base64 = (text: string) => Buffer.from(text).toString('base64');

  test.each(['sshd', 'dropbear'])('are listed with what their links lead to (%s)', async (server) => {
    const folder = makeFolder(`list-${server}`, { 'a file.txt': 'twelve bytes', 'inner/': '' });
    for (const [name, target] of Object.entries({ 'to-inner': 'inner', 'to-file': 'a file.txt', lost: 'no' }))
      symlinkSync(target, join(folder, name));
    execFileSync('chmod', ['4640', join(folder, 'a file.txt')]);
    execFileSync('touch', ['-d', '@1234567890', join(folder, 'a file.txt')]);

    const { path, parentPath, entries } = await list(ids[server], `~/list-${server}/inner/../`);
    expect({ path, parentPath }).toEqual({ path: `/home/tester/list-${server}`, parentPath: '/home/tester' });
    const file = { size: 12, mode: '4640', modTime: 1234567890, isDir: false };
    const about = (name: string, facts: Partial<SFTPEntry>) =>
      expect.objectContaining({ name, path: `${path}/${name}`, ...facts });
    expect(entries).toHaveLength(5);
    expect(entries).toEqual(
      expect.arrayContaining([
        about('a file.txt', { ...file, isSymlink: false }),
        about('to-file', { ...file, isSymlink: true }),
        about('inner', { isDir: true, isSymlink: false }),
        about('to-inner', { isDir: true, isSymlink: true }),
        about('lost', { isDir: false, isSymlink: true, size: 0 }),
      ]),
    );
    expect(await list(ids[server], '/')).not.toHaveProperty('parentPath');
  });

  test('keep names that are no text in the encoding', async () => {
    const folder = makeFolder('names');
    const names = ['plain', '\uefe9 taken for a mark', '中文'].map((name) => Buffer.from(name));
    names.push(Buffer.from('caf\xe9', 'latin1'), Buffer.from('d6d0cec4ff', 'hex'));
    for (const id of [ids.sshd, ids.gbk] as string[]) {
      for (const name of names) writeFileSync(Buffer.concat([Buffer.from(`${folder}/`), name]), name);
      const { entries } = await list(id, folder.replace(home, '~'));
      expect(new Set(entries.map(({ path }) => path)).size).toBe(names.length);
      // Each path leads to its own file, through a page's JSON and addresses too.
      for (const { path } of entries) {
        const same = decodeURIComponent(encodeURIComponent(path));
        const content = Buffer.from(await engine.readSFTPFile(id, same), 'base64');
        expect(names.some((name) => name.equals(content))).toBe(true);
        await engine.renameSFTPPath(id, same, `${same}.moved`);
        const moved = readdirSync(folder, { encoding: 'buffer' });
        expect(moved.some((name) => name.equals(Buffer.concat([content, Buffer.from('.moved')])))).toBe(true);
        await engine.removeSFTPPath(id, `${same}.moved`);
      }
      expect(readdirSync(folder)).toEqual([]);
    }
    await engine.writeSFTPFile(ids.gbk as string, '~/names/中文', '');
    expect(readdirSync(folder, { encoding: 'buffer' })).toEqual([Buffer.from('d6d0cec4', 'hex')]);
  });

  const accessOf = (path: string) => String(execFileSync('getfacl', ['-cpn', path]));

  test.each(['sshd', 'plain', 'without copies'])(
    'are changed whole, and nothing but their content (%s)',
    async (server) => {
      const id = ids[server] as string;
      const files = { old: 'old', twin: 'old', 'refusing/': '', 'refusing/old': 'old' };
      const folder = makeFolder(`write-${server}`, files);
      linkSync(join(folder, 'twin'), join(folder, 'other'));
      execFileSync('chmod', ['4750', join(folder, 'old')]);
      execFileSync('setfacl', ['-m', 'u:33:r,g::-', join(folder, 'old')]);
      const [access, { ino }] = [accessOf(join(folder, 'old')), statSync(join(folder, 'old'))];
      symlinkSync('old', join(folder, 'link'));
      chownSync(join(folder, 'refusing'), 0, 0);

      for (const [name, content] of [
        ['link', 'through a link'],
        ['new', ''],
        ['twin', 'under both names'],
        ['refusing/old', 'in its place'],
      ] as const) {
        expect(await engine.writeSFTPFile(id, `~/write-${server}/${name}`, base64(content))).toBe(true);
        expect(readFileSync(join(folder, name), 'utf8')).toBe(content);
        expect(await engine.readSFTPFile(id, `~/write-${server}/${name}`)).toBe(base64(content));
      }
      expect(readlinkSync(join(folder, 'link'))).toBe('old');
      expect(readFileSync(join(folder, 'other'), 'utf8')).toBe('under both names');
      expect(accessOf(join(folder, 'old'))).toBe(access);
      expect(statSync(join(folder, 'old')).ino).toBe(ino);
      await engine.updateSFTPPermissions(id, `~/write-${server}/new`, '604');
      expect(statSync(join(folder, 'new')).mode & 0o7777).toBe(0o604);
      expect(readdirSync(folder).sort()).toEqual(['link', 'new', 'old', 'other', 'refusing', 'twin']);
      expect(readdirSync(join(folder, 'refusing'))).toEqual(['old']);
    },
  );

  test('keep names and readers when they are uploaded over, and it is said where they can not', async () => {
    const folder = makeFolder('taken', { old: 'old', twin: 'old', new: 'new' });
    const [old, uri] = [join(folder, 'old'), pathToFileURL(join(folder, 'new')).href];
    linkSync(join(folder, 'twin'), join(folder, 'other'));
    await engine.uploadSFTPFileWithProgress(ids.sshd as string, 'twin', uri, '~/taken/twin');
    expect(readFileSync(join(folder, 'other'), 'utf8')).toBe('new');
    execFileSync('setfacl', ['-m', 'u:33:r,g::-', old]);
    const access = accessOf(old);
    await engine.uploadSFTPFileWithProgress(ids.sshd as string, 'taken', uri, '~/taken/old');
    expect([readFileSync(old, 'utf8'), accessOf(old)]).toEqual(['new', access]);
    expect(await engine.writeSFTPFile(ids['plain without copies'] as string, '~/taken/old', '')).toBe(false);
    expect([readFileSync(old, 'utf8'), readdirSync(folder).length]).toEqual(['', 4]);
  });

  test.each([
    ['with copies', () => ({})],
    ['without', () => loginWith(`${withoutCopies}; [ ${original} ] || exec bash`)],
  ])('keep all of that where no channel is left for commands (%s)', async (_, login) => {
    const folder = makeFolder('crowded', {
      old: 'old',
      twin: 'old',
      new: 'new',
      'inner/': '',
      'inner/file': '',
    });
    const [old, uri] = [join(folder, 'old'), pathToFileURL(join(folder, 'new')).href];
    linkSync(join(folder, 'twin'), join(folder, 'other'));
    execFileSync('setfacl', ['-m', 'u:33:rw,g::r', old]);
    const access = accessOf(old);
    const port = await lab.start('sshd.few', { env: { LAB_SSHD: 'MaxSessions 2' } });
    const id = await open(port, { ...login(), notificationPurpose: 'terminal' });
    const begun = performance.now();
    await Promise.all(
      ['old', 'twin'].map((name) => engine.uploadSFTPFileWithProgress(id, name, uri, `~/crowded/${name}`)),
    );
    expect([readFileSync(join(folder, 'other'), 'utf8'), readFileSync(old, 'utf8')]).toEqual(['new', 'new']);
    expect(await engine.writeSFTPFile(id, '~/crowded/old', base64('edited'))).toBe(true);
    expect([readFileSync(old, 'utf8'), accessOf(old)]).toEqual(['edited', access]);
    await engine.removeSFTPPath(id, '~/crowded/inner');
    expect(readdirSync(folder).sort()).toEqual(['new', 'old', 'other', 'twin']);
    expect(performance.now() - begun).toBeLessThan(9000);
    await engine.disconnect(id);
    await lab.stop('sshd.few');
    execFileSync('rm', ['-r', folder]);
  });

  const openToAll = async (id: string) =>
    engine.updateSFTPPermissions(id, `${(await list(id, '~/f')).path}/link`, '666');
  const eightMegabytes = 'x'.repeat(8_388_608);
  test.each<[string, string, (id: string) => Promise<unknown>]>([
    ['a folder that exists', 'already exists', (id) => engine.createSFTPDirectory(id, '~/f/folder')],
    ['a name that is taken', 'already exists', (id) => engine.renameSFTPPath(id, '~/f/one', '~/f/two')],
    ['a folder for a file', 'already exists', (id) => engine.renameSFTPPath(id, '~/f/one', '~/f/folder')],
    ['a long name', 'name too long', (id) => engine.createSFTPDirectory(id, `~/f/${'x'.repeat(256)}`)],
    ['a missing file', 'no such file', (id) => engine.readSFTPFile(id, '~/f/none')],
    ['a missing folder', 'no such file', (id) => engine.writeSFTPFile(id, '~/f/none/file', '')],
    ['a file as folder', 'not a directory', (id) => engine.listSFTPDirectory(id, '~/f/one')],
    ['a file on the way', 'no such file', (id) => engine.createSFTPDirectory(id, '~/f/one/inner')],
    ['a folder to read', 'is a directory', (id) => engine.readSFTPFile(id, '~/f/folder')],
    ['a folder to write', 'is a directory', (id) => engine.writeSFTPFile(id, '~/f/folder', '')],
    ["another user's folder", 'permission denied', (id) => engine.createSFTPDirectory(id, '/etc/x')],
    ["another user's file", 'permission denied', (id) => engine.readSFTPFile(id, '/etc/shadow')],
    ["another user's rights", 'permission denied', (id) => engine.updateSFTPPermissions(id, '/etc', '777')],
    [
      "a folder with another user's files",
      'only partly removed',
      (id) => engine.removeSFTPPath(id, '~/f/folder'),
    ],
    ['a folder with a disk', 'another disk', (id) => engine.removeSFTPPath(id, '~/all disks')],
    ['a disk', 'another disk', (id) => engine.removeSFTPPath(id, '~/all disks/full')],
    ['a link that took its place', 'Another file', openToAll],
    ['a file that is shut', 'permission denied', (id) => engine.writeSFTPFile(id, '~/f/shut', '')],
    [
      'a full disk',
      'no space left',
      (id) => engine.writeSFTPFile(id, '~/all disks/full/old', eightMegabytes),
    ],
    ['a disk to read only', 'read-only', (id) => engine.writeSFTPFile(id, '~/all disks/fixed/old', '')],
    ['an endless file', 'no regular file', (id) => engine.readSFTPFile(id, '/dev/zero')],
    ['too large a file', 'file too large', (id) => engine.readSFTPFile(id, '~/f/large')],
    ['no permissions', 'three or four digits', (id) => engine.updateSFTPPermissions(id, '~/f/one', 'rwx')],
    ['the root', 'permission denied', (id) => engine.removeSFTPPath(id, '/')],
    ['nothing', 'permission denied', (id) => engine.removeSFTPPath(id, '')],
    ['the home folder', 'permission denied', (id) => engine.removeSFTPPath(id, '~/')],
    ['what holds it', 'permission denied', (id) => engine.removeSFTPPath(id, '/home')],
    ['a roundabout way', 'permission denied', (id) => engine.removeSFTPPath(id, '~/f/..')],
  ])('refuse %s and say why', async (_, words, call) => {
    if (!existsSync(join(home, 'f'))) {
      const files = {
        one: '1',
        two: '2',
        shut: '3',
        'folder/': '',
        'folder/theirs/': '',
        'folder/theirs/file': '',
      };
      makeFolder('f', { ...files, large: `${eightMegabytes}x` });
      chownSync(join(home, 'f/folder/theirs'), 0, 0);
      symlinkSync('two', join(home, 'f/link'));
      lchownSync(join(home, 'f/link'), 33, 33);
      chmodSync(join(home, 'f/shut'), 0o444);
      makeFolder('all disks', { 'full/': '', 'fixed/': '' });
      mountSmallDisk(lab, 'all disks/full');
      mountSmallDisk(lab, 'all disks/fixed', 'ro');
    }
    await expect(call(ids.sshd as string)).rejects.toThrow(words);
    expect(readFileSync(join(home, 'f/two'), 'utf8')).toBe('2');
    expect(readdirSync(join(home, 'f')).sort()).toEqual(['folder', 'large', 'link', 'one', 'shut', 'two']);
    expect(await list(ids.sshd, '~/all disks/full')).toMatchObject({ entries: [{ name: 'old', size: 3 }] });
  });

  test('on another disk stay when their folder is deleted, also where there is only SFTP', async () => {
    const folder = makeFolder('holds a disk', { file: '', 'disk/': '', 'folder/': '', 'folder/file': '' });
    mountSmallDisk(lab, 'holds a disk/disk');
    const path = '/home/tester/holds a disk';
    const id = await open(await lab.start('sshd'), loginWith('/usr/lib/openssh/sftp-server'));
    await expect(engine.removeSFTPPath(id, path)).rejects.toMatchObject({
      message: 'only partly removed',
      details: { message: `${path}/disk: another disk is mounted in it` },
    });
    expect(readdirSync(folder)).toEqual(['disk']);
    await expect(engine.removeSFTPPath(id, `${path}/disk`)).rejects.toThrow(/^another disk/);
    expect((await list(id, `${path}/disk`)).entries).toHaveLength(1);
  });

  test('that are gone are named when they should get a new name', async () => {
    await expect(engine.renameSFTPPath(ids.sshd as string, '/tmp/gone', '/tmp/new')).rejects.toMatchObject({
      code: 'ENOENT',
      details: { message: '/tmp/gone' },
    });
  });

  test.each(['sshd', 'dropbear'])(
    'go with their folder, and nothing behind a link does (%s)',
    async (server) => {
      const outside = makeFolder('outside', { kept: 'kept', 'folder/': '', 'folder/kept': 'kept' });
      const farm = makeFolder('farm', { 'deep/': '', 'deep/er/': '', 'deep/er/file': '' });
      for (let index = 0; index < 1500; index++) writeFileSync(join(farm, `file ${index}`), '');
      for (let index = 0; index < 500; index++) {
        const target = [outside, '../outside/folder', '../outside/kept', '.', '..', '/'][index % 6] as string;
        symlinkSync(target, join(farm, 'deep', `link ${index}`));
      }
      symlinkSync('farm', join(home, 'to-farm'));

      const id = ids[server] as string;
      expect((await list(id, '~/farm')).entries).toHaveLength(1501);
      await engine.removeSFTPPath(id, '~/to-farm/');
      expect(lstatSync(farm).isDirectory()).toBe(true);
      await engine.removeSFTPPath(id, '~/farm/');
      expect(readdirSync(home)).not.toContain('farm');
      expect(readdirSync(home)).not.toContain('to-farm');
      expect(readFileSync(join(outside, 'folder/kept'), 'utf8')).toBe('kept');
      expect(readdirSync(outside).sort()).toEqual(['folder', 'kept']);
    },
  );

  test.each([
    ['no such program', 'exit 127', 'no sftp'],
    ['a talkative shell', 'echo Welcome to this server; cat', 'shell greets files'],
  ])('are out of reach behind %s', async (_, command, words) => {
    const id = await open(await lab.start('sshd'), loginWith(command));
    for (let attempt = 0; attempt < 12; attempt++) await expect(list(id, '~')).rejects.toThrow(words);
  });

  test('are there again when the server has ended its SFTP', async () => {
    makeFolder('again');
    renameSync(join(home, 'again'), join(home, 'again-renamed'));
    const read = (link: string) => {
      try {
        return readlinkSync(link);
      } catch {
        return '';
      }
    };
    // Other tests have such programs too, each lab in a place of its own.
    const place = read(`/proc/${insideOf(lab, 'dropbear')}/ns/mnt`);
    for (const pid of readdirSync('/proc')) {
      const isOurs = /^\d+$/.test(pid) && read(`/proc/${pid}/ns/mnt`) === place;
      if (isOurs && read(`/proc/${pid}/exe`).endsWith('sftp-server')) process.kill(Number(pid));
    }
    // A question may still meet the old one.
    const entries = await vi.waitFor(async () => (await list(ids.dropbear, '~')).entries);
    expect(entries.map(({ name }) => name)).toContain('again-renamed');
  });
});

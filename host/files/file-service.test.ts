import {
  type FileHandle,
  mkdir,
  mkdtemp,
  open,
  readdir,
  readFile,
  realpath,
  rm,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { HostServices } from '#contract/host-services.ts';
import { createHostCore, type OpenHostCore } from '#host/create-host-core.ts';
import { openFilePlaces, uriOf } from './file-places.ts';

let folder: string;
let core: OpenHostCore;
let services: HostServices;
let documents: string;

beforeAll(async () => {
  process.env.VELMORA_KEYRING = '0';
  folder = await realpath(await mkdtemp(join(tmpdir(), 'velmora-files-')));
  await mkdir(join(folder, 'picked'));
  await writeFile(join(folder, 'outside'), 'secret');
  await start();
});

afterAll(async () => {
  await core.close();
  await rm(folder, { recursive: true });
});

async function start(): Promise<void> {
  core = await createHostCore({
    dataFolder: join(folder, 'data'),
    downloadsFolder: join(folder, 'downloads'),
  });
  services = core.services;
  documents = core.facts.get().documentDirectory;
}

test('no way leads out of the folders of the app', async () => {
  const { files, folders } = services;
  const own = join(folder, 'data/documents');
  await symlink(folder, join(own, 'up'));
  await symlink(join(folder, 'new'), join(own, 'missing'));
  const escapes = [
    `${documents}/../../outside`,
    `${documents}/%2e%2e/login.json`,
    `${documents}/..%2f..%2foutside`,
    `${documents}/up/outside`,
    `${documents}/up/new/deep`,
    `${documents}/missing`,
    `${documents}x`,
    uriOf(join(folder, 'picked/a')),
    'file:///etc/hostname',
    join(folder, 'outside'),
  ];
  for (const uri of escapes) {
    await expect(files.readText(uri), uri).rejects.toThrow();
    await expect(files.writeText(uri, 'x'), uri).rejects.toThrow();
    await expect(files.writePiece(uri, 0, new Uint8Array(1)), uri).rejects.toThrow();
    await expect(files.copy(uri, `${documents}/copy`), uri).rejects.toThrow();
  }
  expect(await readFile(join(folder, 'outside'), 'utf8')).toBe('secret');
  expect(await readdir(folder)).not.toContain('new');
  await expect(files.delete(documents)).rejects.toThrow('permission denied');
  expect(await files.list(documents)).toEqual([]);

  // A link itself may go; what it leads to stays.
  await files.delete(`${documents}/up`);
  await files.delete(`${documents}/missing`);
  expect(await readdir(folder)).toContain('picked');

  // Even a picked folder around it doesn't open the one with the keys.
  await folders.grant(uriOf(folder));
  expect(await files.readText(uriOf(join(folder, 'outside')))).toBe('secret');
  await expect(files.inspect(uriOf(join(folder, 'data/login.json')))).rejects.toThrow('permission denied');
  await expect(files.delete(uriOf(join(folder, 'data')))).rejects.toThrow('permission denied');
  await core.close();
  await start();
  await services.files.writeText(uriOf(join(folder, 'picked/deep/a')), 'kept');
  expect(await readFile(join(folder, 'picked/deep/a'), 'utf8')).toBe('kept');
});

test('files are written, found, moved and removed', async () => {
  const { files } = services;
  const uri = `${documents}/some%20folder/a%23.txt`;
  expect(await files.inspect(uri)).toBeNull();
  await files.writeText(uri, 'é');
  await files.writePiece(uri, 2, new TextEncoder().encode('b'));
  expect(await files.list(`${documents}/some%20folder/`)).toMatchObject([
    { name: 'a#.txt', uri, size: 3, mimeType: 'text/plain', isDirectory: false },
  ]);
  expect(await files.inspect(`${uri}/below`)).toBeNull();
  expect(await files.md5(uri)).toBe('05db4cdbe5fe11afff55864f4bdf5dd5');
  await files.move(uri, `${documents}/moved/b`);
  await files.copy(`${documents}/moved`, `${documents}/copied`);
  expect(await files.readText(`${documents}/copied/b`)).toBe('éb');
  expect(await files.inspect(uri)).toBeNull();
  await files.delete(`${documents}/moved`);
  await files.delete(`${documents}/moved`);
  expect((await files.list(documents)).map(({ name }) => name).sort()).toEqual(['copied', 'some folder']);
});

test('a piece is written whole though a disk that is nearly full takes a part of it first', async () => {
  const file = await open(join(folder, 'outside'));
  vi.spyOn(Object.getPrototypeOf(file) as FileHandle, 'writev').mockImplementationOnce(async function (
    this: FileHandle,
    buffers,
    position,
  ) {
    const { bytesWritten } = await this.write(buffers[0] as Uint8Array, 0, 2, position);
    return { bytesWritten, buffers };
  });
  await file.close();
  await services.files.writePiece(`${documents}/piece`, 1, Buffer.from('photo'));
  expect(await services.files.readText(`${documents}/piece`)).toBe('\0photo');
  await services.files.delete(`${documents}/piece`);
});

test('a file is found in the moment in which it comes', async () => {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'velmora.')));
  const places = await openFilePlaces({ dataFolder: '/nowhere', ownFolders: [folder] });
  for (let count = 0; count < 200; count++) {
    const path = join(folder, String(count));
    const looks = Array.from({ length: 8 }, () => places.locate(uriOf(path)));
    const [, ...found] = await Promise.all([writeFile(path, ''), ...looks]);
    expect(new Set(found)).toEqual(new Set([path]));
  }
  await rm(folder, { recursive: true });
});

test('a download is published beside one of the same name, never over it', async () => {
  const { files, VelmoraFiles } = services;
  const publish = async (name: string) => {
    await files.writeText(`${documents}/part`, name);
    return VelmoraFiles.publishDownload(`${documents}/part`, name);
  };
  expect(await publish('a.txt')).toBe('a.txt');
  expect(await publish('a.txt')).toBe('a (1).txt');
  expect(await publish('../../up')).toBe('.._.._up');
  expect(await publish('..')).toBe('download');
  const downloads = await VelmoraFiles.listDownloads();
  expect(downloads.map(({ name }) => name).sort()).toEqual(['.._.._up', 'a (1).txt', 'a.txt', 'download']);
  for (const { uri } of downloads) await VelmoraFiles.deleteDownload(uri);
  expect(await readdir(join(folder, 'downloads/Velmora'))).toEqual([]);
  await expect(VelmoraFiles.deleteDownload('content://velmora/downloads/..%2Fx')).rejects.toThrow(
    'no such file',
  );
});

test('the folders to pick from are those of the whole disk, and new ones can be made', async () => {
  const { folders } = services;
  const place = uriOf(join(folder, 'data/documents/places'));
  await mkdir(join(folder, 'data/documents/places/.hidden'), { recursive: true });
  await writeFile(join(folder, 'data/documents/places/file'), '');
  await symlink(folder, join(folder, 'data/documents/places/link 10'));
  const made = await folders.create(place, 'link 9');
  expect(await folders.list(place)).toEqual({
    uri: place,
    name: 'places',
    path: join(folder, 'data/documents/places'),
    parentUri: documents,
    folders: [made, { uri: `${place}/link%2010`, name: 'link 10' }],
  });
  for (const name of ['link 9', '..', '../up', ''])
    await expect(folders.create(place, name)).rejects.toThrow();
  expect(await folders.list('file:///')).toMatchObject({ name: '/', parentUri: null });
});

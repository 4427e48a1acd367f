import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { clearUnfinishedFiles } from './clear-unfinished-files.ts';
import { findSystemOpener } from './system-opener.ts';
import { createVelmoraFiles } from './velmora-files.ts';

let folder: string;
let downloadsFolder: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'velmora-files-'));
  downloadsFolder = join(folder, 'shared');
});
afterEach(() => rm(folder, { recursive: true }));

test('a name of any length and letters finds room, and keeps its ending', async () => {
  const files = createVelmoraFiles({
    privateFolder: folder,
    downloadsFolder,
    locate: async (uri) => fileURLToPath(uri),
  });
  const publish = async (name: string) => {
    await writeFile(join(folder, 'part'), '');
    return files.publishDownload(`file://${folder}/part`, name);
  };
  expect(await publish(`${'中'.repeat(90)}.txt`)).toMatch(/^中{78}\.txt$/);
  expect(await publish(`${'中'.repeat(90)}.txt`)).toMatch(/^中{78} \(1\)\.txt$/);
  expect(await publish(`a.${'x'.repeat(254)}`)).toHaveLength(240);
  expect(await publish('one\nline')).toBe('one_line');
  expect(await publish('a\u202egpj.exe')).toBe('a_gpj.exe');
  expect(await publish('nul.txt')).toBe('nul_.txt');
  // Nobody else looks in.
  if (process.platform !== 'win32') expect((await stat(downloadsFolder)).mode & 0o077).toBe(0);
});

test.skipIf(process.platform !== 'linux')(
  'a file that a desktop might run is shown in its folder',
  async () => {
    vi.stubEnv('DISPLAY', ':0')
      .stubEnv('TERMUX_VERSION', '')
      .stubEnv('PATH', `${folder}:${process.env.PATH}`);
    await writeFile(join(folder, 'xdg-open'), `#!/bin/sh\necho "$1" >>"${folder}/opened"`, { mode: 0o755 });
    const opener = findSystemOpener();
    await opener?.openFile('/downloads/photo.png');
    await opener?.openFile('/downloads/photo.desktop');
    await opener?.openFile('/downloads/photo');
    vi.unstubAllEnvs();
    expect(await readFile(join(folder, 'opened'), 'utf8')).toBe(
      '/downloads/photo.png\n/downloads\n/downloads\n',
    );
  },
);

test('what the end of the app has cut off is tidied up, and a complete download reaches its folder', async () => {
  const files = {
    'documents/Downloads/.a.txt.part': 'complete',
    'documents/Downloads/.b.txt.part': '',
    'documents/Downloads/.0b1c.velmora-draft': 'half',
    'documents/Downloads/.d.txt.part': '',
    'documents/Downloads/kept': 'kept',
    'documents/other/.c.part': 'not ours',
    'cache/picked/1/photo': 'copy',
    'cache/picked/2/photo': 'copy',
    'shared/a.txt': 'older',
  };
  for (const [path, content] of Object.entries(files)) {
    await mkdir(join(folder, path, '..'), { recursive: true });
    await writeFile(join(folder, path), content);
  }
  const folders = {
    documentFolder: join(folder, 'documents'),
    cacheFolder: join(folder, 'cache'),
    downloadsFolder,
  };
  const needed = ['documents/Downloads/.d.txt.part', 'cache/picked/2/photo'];
  await clearUnfinishedFiles(folders, new Set(needed.map((path) => join(folder, path))));
  expect((await readdir(join(folder, 'documents/Downloads'))).sort()).toEqual(['.d.txt.part', 'kept']);
  expect(await readdir(join(folder, 'cache/picked'))).toEqual(['2']);
  expect(await readdir(join(folder, 'documents/other'))).toEqual(['.c.part']);
  expect((await readdir(downloadsFolder)).sort()).toEqual(['a (1).txt', 'a.txt']);
  expect(await readFile(join(downloadsFolder, 'a (1).txt'), 'utf8')).toBe('complete');
});

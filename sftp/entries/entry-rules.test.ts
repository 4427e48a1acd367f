import { beforeAll, expect, test } from 'vitest';
import type { SFTPEntry } from '#contract/ssh/sftp.ts';
import { i18n } from '#core/localization/i18n.ts';
import { entryDetail } from './entry-detail.ts';
import { formatFileSize } from './format-file-size.ts';
import { orderEntries } from './order-entries.ts';
import { octalMode, toggleBit } from './permission-mode.ts';
import { isImagePreviewable, isTextPreviewable } from './previews.ts';
import {
  freeName,
  joinRemotePath,
  remoteParent,
  shownName,
  stemOf,
  validateRemoteName,
} from './remote-names.ts';

beforeAll(() => i18n.changeLanguage('en-US'));

const entry = (name: string, facts: Partial<SFTPEntry> = {}): SFTPEntry => ({
  ...{ name, path: `/${name}`, size: 0, mode: '644', modTime: 0, isDir: false, isSymlink: false },
  ...facts,
});

test.each([
  ['  docs  ', 'docs'],
  ['my.notes', 'my.notes'],
  ['  ', 'required'],
  ['..', 'dot'],
  ['a/b', 'separator'],
  ['a\\b', 'separator'],
  ['a\0b', 'nullCharacter'],
])('the name %j gives %s', (text, result) => {
  const named = () => validateRemoteName(text);
  if (text.includes(result)) expect(named()).toBe(result);
  else expect(named).toThrow(`validation.${result}`);
});

test('paths are joined and taken apart without moving anything', () => {
  const joined = [
    ['/', 'x'],
    ['/home/u//', 'x'],
    ['~', 'a'],
    ['/srv/', 'a b '],
    ['', 'a'],
  ] as const;
  expect(joined.map(([directory, name]) => joinRemotePath(directory, name))).toEqual([
    ...['/x', '/home/u/x', '~/a', '/srv/a b ', '/a'],
  ]);
  expect(['/a', '/a/b', '/a/b/ c'].map(remoteParent)).toEqual(['/', '/a', '/a/b']);
});

test('a name hides nothing from the eye', () => {
  expect(shownName('a\nb\u202egpj.exe\uefff')).toBe('a\u240ab\ufffdgpj.exe\ufffd');
  expect(shownName('<img onerror=1> 中文')).toBe('<img onerror=1> 中文');
});

test('a taken name gets a number', () => {
  const free = (name: string, ...taken: string[]) => freeName(name, (each) => taken.includes(each));
  expect(free('a.tar.gz', 'a.tar.gz', 'a.tar (1).gz')).toBe('a.tar (2).gz');
  expect(free('.bashrc', '.bashrc')).toBe('.bashrc (1)');
  expect(free('name.', 'name.')).toBe('name (1).');
});

test('a file that gets another name keeps its ending', () => {
  expect(['a.jpg', 'a.b.tar.gz', '.tar.gz', '.bashrc', 'a'].map(stemOf)).toEqual([
    'a',
    'a.b',
    '.tar',
    '.bashrc',
    'a',
  ]);
});

test.each([
  ['Makefile', 0, 'text'],
  ['.bashrc', 0, 'text'],
  ['notes.TXT', 1_048_576, 'text'],
  ['notes.txt', 1_048_577, ''],
  ['archive.tar.gz', 0, ''],
  ['file.', 0, ''],
  ['photo.JPG', 8_388_608, 'image'],
  ['photo.jpg', 8_388_609, ''],
  ['.png', 0, 'text image'],
])('%s of %d bytes can be shown as: %s', (name, size, kinds) => {
  const file = entry(name, { size });
  const folder = entry(name, { isDir: true });
  const found = [isTextPreviewable(file) && 'text', isImagePreviewable(file) && 'image'];
  expect(found.filter(Boolean).join(' ')).toBe(kinds);
  expect(isTextPreviewable(folder) || isImagePreviewable(folder)).toBe(false);
});

test('sizes, permissions and times are told, or said to be unknown', () => {
  const sizes = [Number.NaN, 0, 1023, 1024, 1280, 10_240, 10_752, 1_048_575, 1_048_576, 1024 ** 5];
  expect(sizes.map(formatFileSize)).toEqual([
    ...['0 B', '0 B', '1023 B', '1.0 KB', '1.3 KB', '10 KB', '11 KB', '1024 KB', '1.0 MB', '1024 TB'],
  ]);
  expect(entryDetail(entry('a', { mode: '' }))).toBe('0 B · Permissions unknown · Unknown time');
  expect(entryDetail(entry('a', { isDir: true, modTime: 1 }))).toMatch(/^Folder · 644 · .*19(69|70)/);
});

test('folders come first, then names with their numbers in order', async () => {
  const entries = ['b10', 'B2', 'a', 'z10', '0'].map((name) => entry(name, { isDir: name[0] === 'z' }));
  const names = (await orderEntries(entries)).map(({ name }) => name);
  expect(names).toEqual(['z10', '0', 'a', 'B2', 'b10']);
});

test('the names of a full folder come in order too', async () => {
  const numbers = Array.from({ length: 5500 }, (_, number) => number);
  const entries = numbers.map((number) => entry(`file ${(number * 7) % numbers.length}`));
  const ordered = await orderEntries(entries);
  expect(ordered.map(({ name }) => name)).toEqual(numbers.map((number) => `file ${number}`));
});

test.each([
  ['755', '755'],
  ['0755', '0755'],
  ['drwxr-xr-x', '755'],
  ['-rwSr--r--', '4644'],
  ['drwxrwxrwt', '1777'],
  ['ugrwxr-xr-x', '6755'],
  ['dtrwxrwxrwx', '1777'],
  ['---------', '000'],
  ['rwx', ''],
])('the mode %s reads as %s', (mode, octal) => {
  expect(octalMode(mode)).toBe(octal);
});

test('a ticked permission leaves the special bits alone', () => {
  expect(toggleBit('0644', 0, 2)).toBe('0444');
  expect(toggleBit('755', 1, 2)).toBe('775');
});

/*
 * Checks how far a login reaches and what is left of it without the keyring. Each test starts with
 * an empty keyring in memory and a new temporary folder. Each call of `open` builds sealer,
 * sealing and login anew over a folder, as a restart of the host would, so only the folder and the
 * keyring carry anything over.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createSealer, createSealing } from '#host/database/sealing.ts';
import { openLogin } from './login.ts';

/** Null while it is locked, or that of another machine. */
let keyring: Map<string, string> | null;
// Vitest moves this above the imports. The functions look at `keyring` only when they are called,
// so a test can still lock it halfway.
vi.mock('#host/database/system-keyring.ts', () => ({
  readFromKeyring: async (account: string) => requireKeyring().get(account) ?? null,
  writeToKeyring: async (account: string, password: string) => requireKeyring().set(account, password),
}));

function requireKeyring(): Map<string, string> {
  if (!keyring) throw new Error('The keyring is locked.');
  return keyring;
}

let folder: string;
const address = { host: '127.0.0.1:7422', port: '7422', origin: 'http://127.0.0.1:7422' };
const open = (dataFolder = folder, port = 7422) =>
  openLogin(dataFolder, createSealing(createSealer(dataFolder)), () => port);

beforeEach(async () => {
  keyring = new Map();
  folder = await mkdtemp(join(tmpdir(), 'velmora-login-'));
});

afterEach(() => rm(folder, { recursive: true }));

test('the folder without its keyring lets nobody in but who has a code', async () => {
  const key = await open().letIn('b', address);
  expect(await open().of('b', address)).toEqual(key);

  // Who has copied the folder is no better off.
  keyring = null;
  // Opened anew, because the earlier login has its secret in memory and would not need the
  // keyring.
  const locked = open();
  await expect(locked.of('b', address)).rejects.toMatchObject({ code: 'secret_unreadable' });
  const forNow = await locked.letIn('b', address);
  expect(forNow).not.toEqual(key);
  // Asks the same object again: the replacement secret is held in its memory.
  expect(await locked.of('b', address)).toEqual(forNow);
});

test('a login is good for one browser at one address of one port, and none of those that lay open before stays', async () => {
  // Without `sealed` the file counts as no login, so a new secret is made and written over it.
  await writeFile(join(folder, 'login.json'), '{"cookie":"c","pageKey":"left in clear"}');
  const { key, pageSecret } = await open().letIn('b', address);
  // Each differs in one thing, the port, the host or the browser's name. All three go into the
  // derivation, so the same stored secret gives other values.
  for (const other of [
    open(folder, 7423).of('b', address),
    open().of('b', { ...address, host: '127.0.0.1:8000' }),
    open().of('c', address),
  ]) {
    expect((await other).key).not.toEqual(key);
    expect((await other).pageSecret).not.toBe(pageSecret);
  }
  for (const name of await readdir(folder))
    expect(await readFile(join(folder, name), 'utf8')).not.toContain('left in clear');
});

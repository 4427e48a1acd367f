import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Database } from '#contract/platform/database.ts';
import { startTestDatabase, type TestDatabase } from './test-database.ts';

let host: TestDatabase;
let database: Database;

beforeEach(async () => {
  host = await startTestDatabase();
  database = await host.open();
  await database.script('CREATE TABLE notes (text TEXT)');
});

afterEach(() => host.remove());

const notes = async () =>
  (await database.all<{ text: string }>('SELECT text FROM notes ORDER BY rowid')).map(({ text }) => text);
const write = (text: string) => database.run('INSERT INTO notes VALUES (?)', [text]);
const reopen = async () => {
  await host.close();
  host = await startTestDatabase(host.folder);
  database = await host.open();
};

test('what belongs to no transaction waits for it and survives its roll-back', async () => {
  const failing = database.transaction(async (handle) => {
    await handle.run('INSERT INTO notes VALUES (?)', ['inside']);
    await handle.secrets.write('inside', 'secret');
    throw new Error('no');
  });
  const outside = write('outside');
  const later = database.transaction(async (handle) => {
    await handle.run('INSERT INTO notes VALUES (?)', ['later']);
  });
  await expect(failing).rejects.toThrow('no');
  await Promise.all([outside, later]);
  expect(await notes()).toEqual(['outside', 'later']);
  expect(await database.secrets.read('inside')).toBeNull();
});

test('a transaction takes nothing more once it has ended', async () => {
  const ended = await database.transaction(async (handle) => {
    await handle.run('INSERT INTO notes VALUES (?)', ['inside']);
    return handle;
  });
  const late = ended.run('INSERT INTO notes VALUES (?)', ['late']);
  await expect(late).rejects.toMatchObject({ code: 'transaction_ended' });

  // SQLite itself may end one, for instance when the disk is full.
  const broken = database.transaction(async (handle) => {
    await handle.run('INSERT INTO notes VALUES (?)', ['lost']);
    await handle.script('ROLLBACK');
    await handle.run('INSERT INTO notes VALUES (?)', ['alone']);
  });
  await expect(broken).rejects.toMatchObject({ code: 'transaction_ended' });
  expect(await notes()).toEqual(['inside']);
});

test('a process killed while it writes leaves what it had committed', async () => {
  await host.close();
  const child = spawn(
    process.execPath,
    [
      '--input-type=module',
      '-e',
      `import { openDatabaseLayer } from ${JSON.stringify(new URL('database-layer.ts', import.meta.url))};
       const { layer } = await openDatabaseLayer({ dataFolder: ${JSON.stringify(host.folder)} });
       const database = await layer.open('velmora-v1.db');
       for (let count = 0; ; count++) {
         await database.transaction(async (handle) => {
           await handle.run('INSERT INTO notes VALUES (?)', [String(count)]);
           await handle.secrets.write('count', String(count));
           if (count === 200) process.stdout.write('busy');
         });
       }`,
    ],
    { stdio: ['ignore', 'pipe', 'inherit'] },
  );
  await once(child.stdout, 'data');
  child.kill('SIGKILL');
  await once(child, 'exit');

  host = await startTestDatabase(host.folder);
  database = await host.open();
  const stored = await notes();
  expect(stored.length).toBeGreaterThanOrEqual(200);
  expect(await database.secrets.read('count')).toBe(stored.at(-1));
  expect(await database.first('PRAGMA integrity_check')).toEqual({ integrity_check: 'ok' });
});

test('a secret that can’t be read is an error, and comes back with its key', async () => {
  await database.secrets.write('a', 'first');
  await database.secrets.write('b', 'second');
  const sealed = await host.sealing.seal('inside a record');
  const keyFile = join(host.folder, 'device-key.json');
  const key = readFileSync(keyFile, 'utf8');
  expect(statSync(keyFile).mode & 0o777).toBe(0o600);

  const otherKey = JSON.stringify({ store: 'file', key: Buffer.alloc(32).toString('base64') });
  // The keyring is switched off here, as good as locked.
  const inKeyring = JSON.stringify({ store: 'keyring', account: 'test' });
  for (const broken of ['', '{', otherKey, inKeyring]) {
    writeFileSync(keyFile, broken);
    await reopen();
    const isLocked = broken === inKeyring;
    const unreadable = { code: isLocked ? 'secret_unreadable' : 'secret_lost' };
    expect(await database.secrets.listLost()).toEqual(isLocked ? [] : ['a', 'b']);
    await expect(database.secrets.read('a')).rejects.toMatchObject(unreadable);
    await expect(host.sealing.open(sealed)).rejects.toMatchObject(unreadable);
    expect(await database.secrets.read('missing')).toBeNull();
    expect(readFileSync(keyFile, 'utf8')).toBe(broken);
  }
  // What is saved meanwhile can be read at once, and stays.
  await database.secrets.write('new', 'third');
  await reopen();
  expect(await database.secrets.readAll('new')).toEqual({ new: 'third' });
  await expect(database.secrets.readAll('')).rejects.toMatchObject({ code: 'secret_unreadable' });

  // No restart is needed once the keyring is unlocked.
  writeFileSync(keyFile, key);
  expect(await database.secrets.readAll('')).toEqual({ a: 'first', b: 'second', new: 'third' });
  expect(await host.sealing.open(sealed)).toBe('inside a record');

  await database.run(
    `UPDATE secrets SET sealed = (SELECT sealed FROM secrets WHERE name = 'b') WHERE name = 'a'`,
  );
  await expect(database.secrets.read('a')).rejects.toMatchObject({ code: 'secret_lost' });
});

test('what the user has given up with its key counts as none, and the next secrets get a new key', async () => {
  const keyFile = join(host.folder, 'device-key.json');
  for (const name of ['kept', 'typed again', 'deleted', 'lost']) await database.secrets.write(name, 'old');
  writeFileSync(keyFile, '{');
  await reopen();
  await database.secrets.write('kept', 'spare');
  await database.secrets.giveUp(await database.secrets.listLost());
  await database.secrets.write('typed again', 'new');
  await database.secrets.delete('deleted');
  await reopen();
  expect(await database.secrets.readAll('')).toEqual({ kept: 'spare', 'typed again': 'new' });
  expect(await database.secrets.listGivenUp()).toEqual(['lost']);
  expect(JSON.parse(readFileSync(keyFile, 'utf8'))).toMatchObject({ store: 'file' });
});

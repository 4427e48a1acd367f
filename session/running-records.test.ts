import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { RunningRecords } from './running-records.ts';

let host: TestDatabase;
beforeAll(async () => {
  host = await startTestDatabase();
});
afterAll(() => host.remove());

const kept = () => new RunningRecords<{ id: string; at?: number }>('test').read();

test('the next host finds what ran at last, in its order, and nothing that has ended', async () => {
  const records = new RunningRecords<{ id: string; at?: number }>('test');
  expect(await records.read()).toEqual([]);
  records.keep([{ id: 'z' }, { id: 'b' }, { id: 'a' }]);
  await records.written();
  expect(await kept()).toEqual([{ id: 'z' }, { id: 'b' }, { id: 'a' }]);
  // Quicker than they can be written.
  records.keep([{ id: 'a' }, { id: 'z', at: 1 }, { id: 'c' }]);
  records.keep([{ id: 'a' }, { id: 'z', at: 2 }]);
  await records.written();
  expect(await kept()).toEqual([{ id: 'z', at: 2 }, { id: 'a' }]);

  const next = new RunningRecords<{ id: string }>('test');
  await next.read();
  next.keep([{ id: 'a' }]);
  await next.written();
  expect(await kept()).toEqual([{ id: 'a' }]);
});

test('what is begun while the keyring is locked is there as well, and what can never be read again holds up nothing', async () => {
  const keyFile = join(host.folder, 'device-key.json');
  const begin = async (...items: { id: string; at?: number }[]) => {
    const records = new RunningRecords<{ id: string; at?: number }>('test');
    const found = await records.read();
    records.keep(items);
    await records.written();
    await host.close();
    host = await startTestDatabase(host.folder);
    return found;
  };
  await begin({ id: 'a', at: 1 }, { id: 'b' });
  const key = await readFile(keyFile, 'utf8');
  // The keyring is switched off here, as good as locked.
  await writeFile(keyFile, JSON.stringify({ store: 'keyring', account: 'test' }));
  expect(await begin({ id: 'a', at: 2 }, { id: 'c' })).toEqual([]);
  expect(await kept()).toEqual([{ id: 'a', at: 2 }, { id: 'c' }]);
  await writeFile(keyFile, key);
  expect(await begin({ id: 'b' })).toEqual([{ id: 'a', at: 2 }, { id: 'b' }, { id: 'c' }]);
  expect(await begin({ id: 'b' })).toEqual([{ id: 'b' }]);
  await writeFile(keyFile, '{');
  expect(await begin({ id: 'd' })).toEqual([]);
  expect(await begin()).toEqual([{ id: 'd' }]);
});

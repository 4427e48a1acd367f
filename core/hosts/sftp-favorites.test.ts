import { afterAll, beforeAll, expect, test } from 'vitest';
import { subscribeLocalDataChanges } from '#core/local-data/local-change-events.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import {
  deleteSFTPFavoritePath,
  listSFTPFavoritePaths,
  saveSFTPFavoritePath,
} from './sftp-favorites.host.ts';

let host: TestDatabase;

beforeAll(async () => {
  host = await startTestDatabase();
});

afterAll(() => host.remove());

test('a folder is marked once for each target', async () => {
  let changes = 0;
  subscribeLocalDataChanges(() => changes++);
  const [log, other] = await Promise.all([
    saveSFTPFavoritePath('host:a', ' /var/log/ '),
    saveSFTPFavoritePath('host:b', '/var/log/'),
  ]);
  expect(log).toMatchObject({ path: '/var/log/', label: 'log' });
  expect(await saveSFTPFavoritePath('host:a', '/')).toMatchObject({ label: '/' });
  expect(changes).toBe(3);
  expect(await saveSFTPFavoritePath('host:a', '/var/log/', ' ')).toEqual(log);
  expect(await saveSFTPFavoritePath('host:a', ' ')).toBeNull();
  expect(changes).toBe(3);
  const renamed = await saveSFTPFavoritePath('host:a', '/var/log/', 'Logs');
  expect(renamed).toMatchObject({ id: log?.id, label: 'Logs', createdAt: log?.createdAt });
  expect((await listSFTPFavoritePaths('host:a')).map(({ label }) => label)).toEqual(['Logs', '/']);
  await deleteSFTPFavoritePath(log?.id ?? '');
  expect((await listSFTPFavoritePaths()).map(({ path }) => path)).toEqual(['/var/log/', '/']);
  expect((await listSFTPFavoritePaths('host:b'))[0]).toEqual(other);
});

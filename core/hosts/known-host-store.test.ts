import { afterAll, beforeAll, expect, test } from 'vitest';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { getKnownHost, saveKnownHost } from './known-host-store.ts';

let host: TestDatabase;

beforeAll(async () => {
  host = await startTestDatabase();
});

afterAll(() => host.remove());

const accepted = {
  port: 22,
  algorithm: 'ssh-ed25519',
  publicKey: 'old',
  fingerprintSHA256: 'a',
  fingerprintMD5: 'b',
};

test.each([
  ['::1', '[::1]'],
  [' db1 ', 'db1'],
])('the key accepted for "%s" is found for "%s", and only at its port', async (saved, asked) => {
  const first = await saveKnownHost({ ...accepted, host: saved });
  const second = await saveKnownHost({ ...accepted, host: asked, publicKey: 'new' });
  expect(await getKnownHost(saved, 22)).toEqual(second);
  expect(second).toMatchObject({ publicKey: 'new', createdAt: first.createdAt });
  expect(await getKnownHost(asked, 2222)).toBeNull();
});

test('a damaged record never passes for a first connection', async () => {
  await saveKnownHost({ ...accepted, host: 'damaged' });
  await (await openVelmoraDatabase()).run(`UPDATE known_hosts SET payload = '{' WHERE host = 'damaged'`);
  await expect(getKnownHost('damaged', 22)).rejects.toThrow();
});

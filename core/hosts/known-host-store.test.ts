import { afterAll, beforeAll, expect, test } from 'vitest';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { getKnownHost, recogniseServer, saveKnownHost } from './known-host-store.ts';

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

test('servers with one address have a key for each way to them', async () => {
  const here = { ...accepted, host: '10.0.0.5' };
  const keyOn = async (way: string) => (await getKnownHost('10.0.0.5', 22, way))?.publicKey;
  await saveKnownHost({ ...here, way: 'a > 10.0.0.5:22', publicKey: 'of a' });
  await saveKnownHost({ ...here, way: 'b > 10.0.0.5:22', publicKey: 'of b' });
  expect(await keyOn('a > 10.0.0.5:22')).toBe('of a');
  expect(await keyOn('b > 10.0.0.5:22')).toBe('of b');

  const onNewWay = { ...here, way: 'c > 10.0.0.5:22' };
  expect(await recogniseServer({ ...onNewWay, publicKey: 'strange' })).toMatchObject({
    publicKey: 'strange',
    previousFingerprintSHA256: 'a',
  });
  expect(await recogniseServer({ ...onNewWay, port: 23 })).toEqual({ ...onNewWay, port: 23 });
  expect(await keyOn(onNewWay.way)).toBeUndefined();
  expect(await recogniseServer({ ...onNewWay, publicKey: 'of b' })).toBeNull();
  expect(await keyOn(onNewWay.way)).toBe('of b');
});

test('a key from before ways were told apart holds on all of them', async () => {
  const database = await openVelmoraDatabase();
  const earlier = JSON.stringify({
    ...accepted,
    host: 'earlier',
    id: 'earlier:22',
    createdAt: 1,
    updatedAt: 1,
  });
  await database.run(
    `INSERT INTO known_hosts (id, host, port, updatedAt, payload) VALUES ('earlier:22', 'earlier', 22, 1, ?)`,
    [earlier],
  );
  expect(await getKnownHost('earlier', 22)).toMatchObject({ publicKey: 'old' });
  expect(await getKnownHost('earlier', 22, 'a > earlier:22')).toMatchObject({ publicKey: 'old' });
});

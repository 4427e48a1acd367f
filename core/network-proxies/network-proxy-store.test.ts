import { afterAll, beforeAll, expect, test } from 'vitest';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { saveHost } from '#core/hosts/host-store.host.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { replaceNetworkProxies } from './network-proxy-records.ts';
import {
  deleteNetworkProxy,
  getNetworkProxy,
  listNetworkProxies,
  type NetworkProxyInput,
  saveNetworkProxy,
} from './network-proxy-store.host.ts';

let host: TestDatabase;

beforeAll(async () => {
  host = await startTestDatabase();
});

afterAll(() => host.remove());

const input = { name: ' office ', type: 'http', address: ' p ', port: 8080, username: ' me ' } as const;

test('a proxy keeps its password until another is given, and stays while a host names it', async () => {
  const { id } = await saveNetworkProxy({ ...input, password: ' pw ' });
  await saveNetworkProxy({ ...input, id, type: 'socks5' });
  expect(await getNetworkProxy(id)).toMatchObject({
    name: 'office',
    type: 'socks5',
    address: 'p',
    username: 'me',
    password: ' pw ',
  });
  const behind = await saveHost({
    name: 'h',
    address: 'a',
    port: 22,
    authMode: 'manual',
    connectMode: 'proxy',
    proxyId: id,
  });
  await saveNetworkProxy({ ...input, name: 'Branch' });
  const listed = await listNetworkProxies();
  expect(listed.map(({ name, hostRefCount }) => [name, hostRefCount])).toEqual([
    ['Branch', 0],
    ['office', 1],
  ]);
  expect(listed[1]).not.toHaveProperty('password');
  await expect(deleteNetworkProxy(id)).rejects.toThrow('networkProxies:inUse');
  await saveHost({ ...behind, connectMode: 'direct' });

  const database = await openVelmoraDatabase();
  await database.run(`UPDATE secrets SET sealed = 'sealed:v1:damaged'`);
  await expect(getNetworkProxy(id)).rejects.toMatchObject({ code: 'secret_lost' });
  expect(await listNetworkProxies()).toHaveLength(2);
  const shown = { id, name: 'office', type: 'socks5', address: 'p', port: 8080, username: 'me' } as const;
  const moved = { ...shown, address: 'moved' };
  await saveNetworkProxy(moved, { content: shown, winner: null });
  await expect(getNetworkProxy(id)).rejects.toMatchObject({ code: 'secret_lost' });
  await saveNetworkProxy({ ...moved, password: 'new' }, { content: moved, winner: null });
  expect(await getNetworkProxy(id)).toMatchObject({ address: 'moved', password: 'new' });
  await deleteNetworkProxy(id);
  await deleteNetworkProxy(id);
  expect(await getNetworkProxy(id)).toBeNull();
});

test('synced proxies replace the others, with their passwords sealed', async () => {
  const database = await openVelmoraDatabase();
  await saveNetworkProxy({ ...input, password: 'old' });
  const synced = { ...input, id: 'new', password: 'synced', createdAt: 1, updatedAt: 1 };
  await database.transaction((handle) => replaceNetworkProxies(handle, [synced]));
  expect(await getNetworkProxy('new')).toEqual(synced);
  expect(await database.all('SELECT name FROM secrets')).toEqual([{ name: 'network_proxies/new/password' }]);
});

test.each<[string, Partial<NetworkProxyInput>]>([
  ['networkProxies:invalid', { name: ' ' }],
  ['networkProxies:invalid', { address: '' }],
  ['networkProxies:invalid', { port: 0 }],
  ['networkProxies:invalid', { port: 65_536 }],
  ['networkProxies:invalid', { port: 80.5 }],
  ['networkProxies:invalid', { type: 'ftp' as 'http' }],
  ['networkProxies:missing', { id: 'gone' }],
])('refused with %s: %j', async (message, fields) => {
  const before = await listNetworkProxies();
  await expect(saveNetworkProxy({ ...input, ...fields })).rejects.toThrow(message);
  expect(await listNetworkProxies()).toEqual(before);
});

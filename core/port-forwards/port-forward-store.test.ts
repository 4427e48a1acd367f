import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Database } from '#contract/platform/database.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { subscribeLocalDataChanges } from '#core/local-data/local-change-events.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import {
  deletePortForward,
  getPortForward,
  listPortForwards,
  type PortForwardInput,
  savePortForward,
} from './port-forward-store.host.ts';

let host: TestDatabase;
let database: Database;
let changes = 0;

beforeAll(async () => {
  host = await startTestDatabase();
  database = await openVelmoraDatabase();
  subscribeLocalDataChanges(() => changes++);
});

beforeEach(() => database.run('DELETE FROM port_forwards'));

afterAll(() => host.remove());

const web: PortForwardInput = {
  id: 'web',
  name: ' Web ',
  type: 'local',
  protocol: 'https',
  hostId: ' h ',
  assetName: 'asset',
  autoStart: true,
  listenHost: ' ::1 ',
  localPort: 8443,
  remoteHost: ' web ',
  remotePort: 443,
};

test('a save keeps how a rule starts and speaks, and drops all else that it is not given', async () => {
  const first = await savePortForward(web);
  expect(first).toMatchObject({ name: 'Web', hostId: 'h', listenHost: '::1', remoteHost: 'web' });
  expect(first.createdAt).toBe(first.updatedAt);
  await database.run(`UPDATE port_forwards SET payload = json_set(payload, '$.future', 1)`);

  const second = await savePortForward({
    id: 'web',
    name: 'Web',
    type: 'local',
    hostId: 'h',
    listenHost: ' ',
  });
  expect(second).toEqual({
    id: 'web',
    name: 'Web',
    type: 'local',
    protocol: 'https',
    hostId: 'h',
    autoStart: true,
    localPort: 0,
    remoteHost: '',
    remotePort: 0,
    createdAt: first.createdAt,
    updatedAt: second.updatedAt,
    future: 1,
  });
  expect(await getPortForward('web')).toEqual(second);

  const proxy = await savePortForward({ ...web, type: 'dynamic' });
  expect(proxy).toMatchObject({ proxyProtocol: 'socks5', remoteHost: '', remotePort: 0 });
  expect(proxy).not.toHaveProperty('protocol');
  expect(await savePortForward({ ...web, id: undefined, protocol: undefined })).toMatchObject({
    protocol: 'tcp',
  });
});

test('the last saved comes first, and a damaged record hides no other', async () => {
  for (const id of ['a', 'b', 'c']) await savePortForward({ ...web, id });
  await database.script(`
    UPDATE port_forwards SET updatedAt = rowid;
    UPDATE port_forwards SET payload = '{' WHERE id = 'b';
    UPDATE port_forwards SET payload = json_remove(payload, '$.protocol') WHERE id = 'a'`);
  const listed = await listPortForwards();
  expect(listed.map(({ id, protocol }) => [id, protocol])).toEqual([
    ['c', 'https'],
    ['a', 'tcp'],
  ]);
  const before = changes;
  await deletePortForward('c');
  expect((await listPortForwards()).map(({ id }) => id)).toEqual(['a']);
  expect(changes).toBe(before + 1);
});

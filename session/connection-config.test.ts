import { afterAll, beforeAll, expect, test } from 'vitest';
import type { HostInput } from '../core/hosts/host.ts';
import { getHost, saveHost } from '../core/hosts/host-store.ts';
import { startTestDatabase, type TestDatabase } from '../host/database/test-database.ts';
import { buildHostTerminalConnectionConfig } from './connection-config.ts';

let data: TestDatabase;

/** The routes by host id: each host is reached over those named after it. */
const routes = {
  direct: [],
  far: ['middle', ' ', 'direct'],
  middle: ['near'],
  near: [],
  loop: ['back'],
  back: ['loop'],
  lost: ['nowhere'],
  old: ['switch'],
  switch: [],
};

beforeAll(async () => {
  data = await startTestDatabase();
  for (const [id, jumpHostIds] of Object.entries(routes)) {
    const changes: Partial<HostInput> = {
      protocol: id === 'switch' ? 'telnet' : 'ssh',
      restrictedShell: id === 'near',
      connectMode: jumpHostIds.length ? 'jump' : 'direct',
      jumpHostIds,
    };
    await saveHost({ id, name: id, address: `${id}.test`, port: 22, authMode: 'passwordless', ...changes });
  }
});
afterAll(() => data.remove());

async function configOf(id: string) {
  const host = await getHost(id);
  if (!host) throw new Error(`No host ${id}`);
  return buildHostTerminalConnectionConfig(host);
}

test('a route runs from the first server to the last, with the own routes of its jump hosts', async () => {
  const { jumpHosts } = await configOf('far');
  expect(jumpHosts?.map(({ host }) => host)).toEqual(['near.test', 'middle.test', 'direct.test']);
  expect(jumpHosts?.[0]).toMatchObject({ authMethod: 'password', password: '', sshKeepAlive: false });
  expect(await configOf('direct')).not.toHaveProperty('jumpHosts');
});

test.each([
  ['loop', 'Circular SSH jump host reference: loop'],
  ['lost', 'SSH jump host was not found: nowhere'],
  ['old', 'SSH jump host must use SSH: switch'],
])('the route of "%s" is refused', async (id, message) => {
  await expect(configOf(id)).rejects.toThrow(message);
});

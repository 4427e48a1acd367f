import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import type { HostInput } from '#core/hosts/host.ts';
import { writeStoredHost } from '#core/hosts/host-records.ts';
import { getHost, saveHost } from '#core/hosts/host-store.host.ts';
import { saveKnownHost } from '#core/hosts/known-host-store.ts';
import { saveNetworkProxy } from '#core/network-proxies/network-proxy-store.host.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine } from '#lab/lab-engine.ts';
import { buildHostTerminalConnectionConfig } from './connection-config.ts';
import { findSessionServer } from './find-session-server.ts';
import { newSession } from './managed-session.ts';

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
  ...Object.fromEntries(
    Array.from({ length: 40 }, (_, n) => [`twice-${n}`, Array(n && 2).fill(`twice-${n - 1}`)]),
  ),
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

test('a host that is saved while a session looks for it gives no password of another server', async () => {
  const move = (to: string) =>
    saveHost({ id: 'moving', name: 'moving', address: to, port: 22, authMode: 'manual', password: to });
  await move('former');
  const saved = move('new');
  const session = newSession('s', { hostId: 'moving', purpose: 'terminal', protocol: 'ssh' });
  const { config } = await findSessionServer(session);
  await saved;
  expect(config).toMatchObject({ password: config.host });
});

test.each([
  ['loop', 'errors:ssh.jumpHostCycle'],
  ['lost', 'errors:ssh.jumpHostMissing'],
  ['old', 'errors:ssh.jumpHostProtocol'],
  ['twice-39', 'too many jump hosts'],
])('the route of "%s" is refused', async (id, message) => {
  await expect(configOf(id)).rejects.toThrow(message);
});

test('a host from a client without connect modes keeps its jump hosts', async () => {
  const host = { id: 'older', name: '', address: 'older.test', port: 22, createdAt: 1, updatedAt: 1 };
  await writeStoredHost(await openVelmoraDatabase(), { ...host, jumpHostIds: ['near'] });
  expect((await configOf('older')).jumpHosts).toMatchObject([{ host: 'near.test' }]);
});

describe.runIf(labWorksHere)('on real servers', () => {
  const { engine, shows } = createLabEngine();
  let lab: Lab;
  beforeAll(async () => {
    lab = await openLab();
  });
  afterAll(async () => {
    await engine.close();
    await lab.close();
  });

  /** Connects, and trusts every server on the way. */
  async function connect(id: string): Promise<string> {
    const marks = {
      notificationLabel: '',
      notificationPurpose: 'terminal',
      connectionRequestId: '',
    } as const;
    const result = await engine.connect({ ...(await configOf(id)), ...marks });
    if (result.ok) return result.session.id;
    if (result.error.code !== 'ssh_host_key_unknown') throw new Error(result.error.message);
    await saveKnownHost(result.error.details);
    return connect(id);
  }

  test('SSH and Telnet hosts open over a jump host behind a proxy', async () => {
    const login = { username: 'tester', password: 'pw-1' };
    const port = async (name: string) => ({ address: '127.0.0.1', port: Number(await lab.start(name)) });
    const server = async (name: string) => ({
      name,
      ...(await port(name)),
      ...login,
      authMode: 'manual' as const,
    });
    const proxy = await saveNetworkProxy({
      name: 'p',
      type: 'http',
      ...(await port('http-proxy')),
      ...login,
    });
    const gate = await saveHost({ ...(await server('sshd')), connectMode: 'proxy', proxyId: proxy.id });
    const way = { connectMode: 'jump' as const, jumpHostIds: [gate.id] };
    const target = await saveHost({ ...(await server('dropbear')), ...way });
    const old = await saveHost({ ...(await server('telnetd')), ...way, protocol: 'telnet' });
    await shows(await connect(target.id), /\$ $/);
    await shows(await connect(old.id), /login: /);
  });
});

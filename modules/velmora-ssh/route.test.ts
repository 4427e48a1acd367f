import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { JumpHost, ProxyServer, SessionMarks, TelnetConnection } from '#contract/ssh/connection.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine, labHost } from '#lab/lab-engine.ts';

const { engine, hostKey, open, shows, output, closed } = createLabEngine();
let lab: Lab;
const ports: Record<string, number> = {};

beforeAll(async () => {
  if (!labWorksHere) return;
  lab = await openLab();
  for (const name of ['sshd', 'sshd.b', 'dropbear', 'telnetd', 'http-proxy', 'socks', 'socks-open']) {
    ports[name] = Number(await lab.start(name));
  }
  ports.closed = Number(await lab.start('sshd.closed', { env: { LAB_SSHD: 'AllowTcpForwarding no' } }));
});
afterAll(async () => {
  await engine.close();
  await lab?.close();
});

function proxy(name: string, login: Partial<ProxyServer> = {}): ProxyServer {
  return {
    proxyType: name === 'http-proxy' ? 'http' : 'socks5',
    proxyAddress: '127.0.0.1',
    proxyPort: ports[name] as number,
    proxyUsername: 'tester',
    proxyPassword: 'pw-1',
    proxy: { id: 'p', name: 'Office' },
    ...login,
  };
}

/** Takes connections, and says nothing. */
async function silentPort(): Promise<number> {
  const server = createServer(() => {}).listen(0, '127.0.0.1');
  await once(server, 'listening');
  server.unref();
  return (server.address() as AddressInfo).port;
}

const hop = async (name: string, changes: object = {}): Promise<JumpHost> => {
  const port = ports[name] as number;
  return { ...labHost(port, { knownHostPublicKey: await hostKey(port) }), ...changes };
};

const routes: [string, () => Promise<object>][] = [
  ['an HTTP proxy', async () => proxy('http-proxy')],
  ['a SOCKS5 proxy', async () => proxy('socks')],
  ['a SOCKS5 proxy without login', async () => proxy('socks-open', { proxyUsername: '', proxyPassword: '' })],
  ['a jump host', async () => ({ jumpHosts: [await hop('sshd')] })],
  [
    'jump hosts that repeat, with proxies on the way',
    async () => ({
      ...proxy('http-proxy'),
      jumpHosts: [await hop('sshd', proxy('socks')), await hop('sshd.b'), await hop('sshd')],
    }),
  ],
];

describe.skipIf(!labWorksHere)('the way to a server leads over', () => {
  test.each(routes)('%s', async (_, route) => {
    const id = await open(ports.dropbear as number, await route());
    await engine.write(id, 'echo $((40+2)); exit\n');
    await shows(id, /^42/m);
    expect((await closed(id)).closeReason).not.toBe('transport-error');
  });

  test.each([['nothing', async () => ({})] as const, ...routes])('%s for Telnet', async (_, route) => {
    const telnet = { ...labHost(ports.telnetd as number), ...(await route()), protocol: 'telnet' };
    const config = telnet as unknown as TelnetConnection & SessionMarks;
    const result = await engine.connect(config);
    if (!result.ok) throw new Error(result.error.message);
    const { id } = result.session;
    await shows(id, /login: /);
    await engine.write(id, 'tester\r');
    await shows(id, /Password: /);
    await engine.write(id, 'pw-1\r');
    await shows(id, /\$ $/);
    expect(output(id)).not.toContain('pw-1');
    await engine.resize(id, 70, 20);
    await engine.write(id, 'stty size; echo $TERM; exit\r');
    await shows(id, /^20 70\r\nxterm-256color/m);
    expect((await closed(id)).closeReason).not.toBe('transport-error');
  });
});

describe.skipIf(!labWorksHere)('on the way is reported', () => {
  const atProxy = (code: string) => ({
    code,
    details: { place: { kind: 'proxy', id: 'p', name: 'Office' } },
  });
  const atHop = (code: string) => ({ code, details: { place: { kind: 'jumpHost', name: 'gate' } } });
  test.each<[string, () => Promise<object>, () => object]>([
    [
      'a wrong password of a proxy',
      async () => proxy('http-proxy', { proxyPassword: 'no' }),
      () => atProxy('proxy_login_refused'),
    ],
    [
      'a wrong password of a SOCKS5 proxy',
      async () => proxy('socks', { proxyPassword: 'no' }),
      () => atProxy('proxy_login_refused'),
    ],
    ['a proxy that is not there', async () => proxy('socks', { proxyPort: 1 }), () => atProxy('hop_refused')],
    [
      'a proxy that says nothing',
      async () => ({ ...proxy('socks', { proxyPort: await silentPort() }), timeoutSec: 1 }),
      () => atProxy('proxy_silent'),
    ],
    [
      'a jump host that is not there',
      async () => ({ jumpHosts: [await hop('sshd', { port: 1, name: 'gate' })] }),
      () => atHop('hop_refused'),
    ],
    [
      'a jump host that allows no forwarding',
      async () => ({ jumpHosts: [await hop('closed', { name: 'gate' })] }),
      () => atHop('forwarding_refused'),
    ],
    [
      'a closed port behind a proxy',
      async () => ({ ...proxy('socks'), port: 1 }),
      () => ({ code: 'ECONNREFUSED' }),
    ],
    [
      'a closed port behind a jump host',
      async () => ({ port: 1, jumpHosts: [await hop('sshd')] }),
      () => ({ code: 'ECONNREFUSED' }),
    ],
    [
      'a wrong password of the second hop',
      async () => ({ jumpHosts: [await hop('sshd'), await hop('sshd.b', { password: 'no', hostId: 'b' })] }),
      () => ({ code: 'ssh_auth_failed', details: { hostId: 'b', host: '127.0.0.1', port: ports['sshd.b'] } }),
    ],
    [
      'an unknown key of the second hop',
      async () => ({ jumpHosts: [await hop('sshd'), await hop('sshd.b', { knownHostPublicKey: null })] }),
      () => ({ code: 'ssh_host_key_unknown', details: { host: '127.0.0.1', port: ports['sshd.b'] } }),
    ],
  ])('%s', async (_, route, error) => {
    const port = ports.dropbear as number;
    const config = { ...labHost(port, { knownHostPublicKey: await hostKey(port) }), ...(await route()) };
    expect(await engine.connect(config)).toMatchObject({ ok: false, error: error() });
  });
});

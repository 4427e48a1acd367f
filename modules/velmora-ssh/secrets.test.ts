import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { ProxyServer } from '#contract/ssh/connection.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine, type HostConfig, labHost } from '#lab/lab-engine.ts';
import { askFor, startScriptedServer } from '#lab/scripted-server.ts';

let lab: Lab;
const ports: Record<string, string> = {};
beforeAll(async () => {
  if (!labWorksHere) return;
  lab = await openLab();
  for (const name of ['sshd', 'http-proxy', 'socks']) ports[name] = await lab.start(name);
});
afterAll(() => lab?.close());

test.skipIf(!labWorksHere)('no event, error or log line holds a secret', async () => {
  const said: unknown[] = [];
  for (const name of ['log', 'info', 'warn', 'error', 'debug'] as const) {
    vi.spyOn(console, name).mockImplementation((...words) => void said.push(words));
  }
  vi.spyOn(process.stderr, 'write').mockImplementation((text) => Boolean(said.push(text)));
  const { engine, events, hostKey } = createLabEngine();

  const sshd = ports.sshd as string;
  const asking = await startScriptedServer({
    judge: askFor([
      ['Password: ', 'x'],
      ['Code: ', 'y'],
    ]),
  });
  const proxy = (proxyType: 'http' | 'socks5', proxyPassword = 'SECRET-proxy'): ProxyServer => ({
    proxyType,
    proxyAddress: '127.0.0.1',
    proxyPort: Number(ports[proxyType === 'http' ? 'http-proxy' : 'socks']),
    proxyUsername: 'tester',
    proxyPassword,
  });
  const key = '-----BEGIN OPENSSH PRIVATE KEY-----\nSECRETkey\n-----END OPENSSH PRIVATE KEY-----';
  const attempts: [string | number, Partial<HostConfig>][] = [
    [sshd, { password: 'SECRET-password' }],
    [sshd, { authMethod: 'privateKey', password: null, privateKey: key, passphrase: 'SECRET-phrase' }],
    [sshd, { authMethod: 'privateKey', password: null, privateKey: 'SECRETkey', passphrase: null }],
    [sshd, { password: 'pw-1' }],
    [sshd, proxy('http')],
    [sshd, proxy('socks5')],
    [sshd, proxy('socks5', `SECRET${'-'.repeat(300)}`)],
    [
      asking.port,
      { password: 'SECRET-password', otpEnabled: true, otpSecret: 'SECRETSEED', otpPrompt: 'code' },
    ],
    [1, { ...proxy('http'), password: 'SECRET-password' }],
  ];
  const connects = attempts.map(async ([port, changes]) => {
    const knownHostPublicKey = port === 1 ? null : await hostKey(port);
    said.push(await engine.connect(labHost(port, { knownHostPublicKey, ...changes })));
  });
  await Promise.all(connects);
  await engine.close();
  asking.close();
  vi.restoreAllMocks();

  const text = JSON.stringify([said, events], (_, value) =>
    value instanceof Error ? { ...value, message: value.message, stack: value.stack } : value,
  );
  expect(text).toContain('ssh_auth_failed');
  expect(text).toContain('login by keyboard-interactive');
  const secrets = ['SECRET', 'pw-1', Buffer.from('tester:SECRET').toString('base64').slice(0, 16)];
  expect(secrets.filter((secret) => text.includes(secret))).toEqual([]);
});

import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { BastionConnection, SessionMarks } from '#contract/ssh/connection.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine, labHost } from '#lab/lab-engine.ts';
import { type LabInstance, makeCertificates, startLabInstance } from '#lab/lab-instance.ts';

type Config = BastionConnection & SessionMarks;

describe.skipIf(!labWorksHere)('an asset behind an instance', () => {
  const { engine, events, hostKey, shows, output, closed } = createLabEngine();
  const certificates = mkdtempSync(join(tmpdir(), 'instance.'));
  let lab: Lab;
  let instance: LabInstance;
  let gatewayPort: number;

  beforeAll(async () => {
    lab = await openLab();
    gatewayPort = Number(await lab.start('sshd'));
    await makeCertificates(certificates);
    instance = await startLabInstance({ certificates, wantsCertificate: true, gatewayPort });
  });
  afterAll(async () => {
    await engine.close();
    instance?.close();
    await lab?.close();
    rmSync(certificates, { recursive: true });
  });

  /** Through the web address. There nobody listens at the gateway's own port. */
  async function asset(changes: Partial<Config> = {}): Promise<Config> {
    const { access } = instance;
    const knownHostPublicKey = await hostKey(gatewayPort);
    return {
      ...labHost(1, { username: '', password: null, knownHostPublicKey, sshKeepAlive: true }),
      zorvaneBaseUrl: access.baseUrl,
      zorvaneApiToken: access.token,
      zorvaneAssetId: 'web-1',
      zorvaneProxyUrl: access.baseUrl,
      zorvaneProxyToken: access.token,
      zorvaneBasicAuthEnabled: true,
      zorvaneBasicAuthUsername: 'someone',
      zorvaneBasicAuthPassword: 'SECRET-basic',
      zorvaneInsecureSkipVerify: true,
      zorvaneMTLSEnabled: true,
      zorvaneMTLSP12Data: readFileSync(join(certificates, 'client.p12'), 'base64'),
      zorvaneMTLSP12Password: access.mtlsP12Password,
      zorvaneUpstreamProxyEnabled: false,
      zorvaneUpstreamProxyType: 'http',
      zorvaneUpstreamProxyAddress: '',
      zorvaneUpstreamProxyPort: 8080,
      zorvaneUpstreamProxyUsername: '',
      zorvaneUpstreamProxyPassword: '',
      zorvaneCustomHeaders: access.customHeaders,
      ...changes,
    } as Config;
  }
  const direct = () => ({ port: gatewayPort, zorvaneProxyUrl: null, zorvaneProxyToken: null });
  const managedKey = () => ({
    username: 'tester',
    authMethod: 'privateKey' as const,
    privateKey: readFileSync(`${lab.folder}/keys/ed25519`, 'utf8'),
    passphrase: '',
  });

  test.each<[string, () => Partial<Config>, string[]]>([
    ['a managed key, straight', () => ({ ...managedKey(), ...direct() }) as Partial<Config>, []],
    ['a managed key, through the web address', () => managedKey() as Partial<Config>, ['ssh-tunnel']],
    ['a one-time login, straight', direct, ['one-time-logins']],
    ['a one-time login, through the web address', () => ({}), ['one-time-logins', 'ssh-tunnel']],
  ])('opens with %s', async (_, changes, asked) => {
    instance.requests.length = 0;
    const result = await engine.connect(await asset(changes()));
    if (!result.ok) throw new Error(JSON.stringify(result.error));
    const { id } = result.session;
    await engine.write(id, 'head -c 3000000 /dev/zero | tr "\\0" x; echo; echo $((40+2))\n');
    await shows(id, /^42/m);
    await engine.write(id, 'exit\n');
    expect(output(id).match(/x{3000000}/)).toBeTruthy();
    expect((await closed(id)).closeReason).not.toBe('transport-error');
    expect(instance.requests.map(({ path }) => path.replace('/bastion/api/portal/', ''))).toEqual(asked);
    if (asked[0] === 'one-time-logins') {
      expect(instance.requests[0]?.body).toBe('{"assetId":"web-1","protocol":"ssh"}');
    }
  });

  test.each<[string, () => Partial<Config>, object]>([
    [
      'an unknown host key, under the address of the gateway',
      () => ({ knownHostPublicKey: null }),
      { code: 'ssh_host_key_unknown', details: { host: '127.0.0.1', port: 1 } },
    ],
    [
      'a one-time login that the gateway refuses, without asking for a password',
      () => {
        instance.login = { username: 'tester', password: 'SECRET-login' };
        return {};
      },
      { code: 'one_time_login_refused' },
    ],
    [
      'an instance without one-time logins',
      () => {
        instance.login = { username: '', password: 'SECRET-login' };
        return {};
      },
      { code: 'one_time_login_missing' },
    ],
    [
      'a refused request',
      () => ({ zorvaneApiToken: 'SECRET' }),
      { code: 'http_status', details: { status: 401 } },
    ],
    [
      'a refused tunnel',
      () => ({ ...managedKey(), zorvaneProxyToken: 'SECRET' }) as Partial<Config>,
      { code: 'http_status', details: { status: 403 } },
    ],
    ['a closed gateway', () => ({ ...direct(), port: 1 }), { code: 'ECONNREFUSED' }],
  ])('reports %s', async (_, changes, error) => {
    const { login } = instance;
    const result = await engine.connect(await asset(changes()));
    instance.login = login;
    expect(result).toMatchObject({ ok: false, error });
    expect(JSON.stringify([result, events])).not.toMatch(/SECRET|U0VDUkVU/);
  });

  test('a broken tunnel lets the app reconnect', async () => {
    // Without a sign of life of its own, as with a restricted shell.
    const result = await engine.connect(await asset({ sshKeepAlive: false }));
    if (!result.ok) throw new Error(result.error.message);
    await shows(result.session.id, /\$ $/);
    instance.cutTunnels();
    expect(await closed(result.session.id)).toMatchObject({ closeReason: 'transport-error' });
  });
});

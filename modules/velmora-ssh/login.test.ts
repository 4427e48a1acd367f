import { createPrivateKey } from 'node:crypto';
import { readFileSync } from 'node:fs';
import ssh2, { type ParsedKey } from 'ssh2';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { watchTurns } from '#lab/fuzz/longest-turn.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine, type HostConfig, labHost } from '#lab/lab-engine.ts';
import { newKey } from '#lab/scripted-server.ts';

const { engine, open, hostKey, shows } = createLabEngine();
let lab: Lab;
const ports: Record<string, string> = {};

beforeAll(async () => {
  if (!labWorksHere) return;
  lab = await openLab();
  ports.sshd = await lab.start('sshd');
  ports.dropbear = await lab.start('dropbear');
  ports.both = await lab.start('sshd.b', { env: { LAB_AUTH: 'publickey,password' } });
  ports.keys = await lab.start('sshd.d', { env: { LAB_AUTH: 'publickey' } });
  const env = { LAB_SSHD: 'KexAlgorithms=diffie-hellman-group-exchange-sha256' };
  ports.exchange = await lab.start('sshd.c', { env });
});
afterAll(async () => {
  await engine.close();
  await lab?.close();
});

const withKey = (privateKey: string | null, passphrase: string | null = null): Partial<HostConfig> => ({
  authMethod: 'privateKey',
  password: null,
  privateKey,
  passphrase,
});
const labKey = (name: string) => readFileSync(`${lab.folder}/keys/${name}`, 'utf8');
const exported = (name: string, type: 'pkcs1' | 'sec1' | 'pkcs8', passphrase?: string) =>
  createPrivateKey((ssh2.utils.parseKey(labKey(name)) as ParsedKey).getPrivatePEM()).export({
    type,
    format: 'pem',
    ...(passphrase && { cipher: 'aes-256-cbc', passphrase }),
  } as never) as unknown as string;

/** Its passphrase is "pass", but "314" too gives something. */
const openedByMany = `-----BEGIN ENCRYPTED PRIVATE KEY-----
MIGjMF8GCSqGSIb3DQEFDTBSMDEGCSqGSIb3DQEFDDAkBBCu9XuEFTmKKd9fxHAL
+sX/AgIIADAMBggqhkiG9w0CCQUAMB0GCWCGSAFlAwQBKgQQvNowsge8yNcPgRJ1
IP9YDwRAue/Cmh1EG9jhY0TRgbOq+BD+7ald6nD79y9gJ05h++59WtVE3eD3jgqR
zTMY5JaAFgioLyi7LG1qDGFeVEdmDg==
-----END ENCRYPTED PRIVATE KEY-----`;

describe.skipIf(!labWorksHere)('a login succeeds, and holds up nobody, with', () => {
  test.each<[string, string, () => Partial<HostConfig>]>([
    ['a password', 'sshd', () => ({})],
    ['a password alone', 'dropbear', () => ({})],
    ['a password, after a key exchange in a group of the server', 'exchange', () => ({})],
    ['an OpenSSH key', 'sshd', () => withKey(labKey('ed25519'))],
    ['an RSA key', 'dropbear', () => withKey(labKey('rsa'))],
    ['an ECDSA key and Windows line ends', 'sshd', () => withKey(labKey('ecdsa').replaceAll('\n', '\r\n'))],
    ['a key with a passphrase', 'sshd', () => withKey(labKey('locked'), 'secret pass')],
    ['a PEM key', 'sshd', () => withKey(exported('ecdsa', 'sec1'))],
    ['a PEM key with a passphrase', 'sshd', () => withKey(exported('rsa', 'pkcs1', 'pass'), 'pass')],
    ['a PKCS#8 key', 'sshd', () => withKey(exported('ed25519', 'pkcs8'))],
    ['a PKCS#8 key with a passphrase', 'sshd', () => withKey(exported('rsa', 'pkcs8', 'pass'), 'pass')],
  ])('%s', async (_, server, login) => {
    const longestTurn = watchTurns();
    const id = await open(ports[server] as string, login());
    expect(longestTurn()).toBeLessThan(1000);
    await engine.write(id, 'echo "$USER says $((40+2))"\n');
    await shows(id, /tester says 42/);
    await engine.disconnect(id);
  });

  test('a key and then a password, for which the user is asked', async () => {
    const unlisten = engine.listen('onChallenge', (event) => {
      if (event.type === 'keyboardInteractive') engine.respondToChallenge(event.challengeId, ['pw-1']);
    });
    await engine.disconnect(await open(ports.both as string, withKey(labKey('ed25519'))));
    unlisten();
  });
});

describe.skipIf(!labWorksHere)('a failed connect is reported:', () => {
  test.each<[string, string, () => Partial<HostConfig>]>([
    ['wrong password', 'ssh_auth_failed', () => ({ password: 'no' })],
    ['no password', 'ssh_password_required', () => ({ password: null })],
    [
      'the empty password is the real one, but refused',
      'ssh_auth_failed',
      () => ({ password: '', passwordAuth: true }),
    ],
    ['a server that takes only keys', 'ssh_key_required', () => ({ port: Number(ports.keys) })],
    ['no user name', 'ssh_username_required', () => ({ username: '' })],
    ['strange key', 'ssh_key_refused', () => withKey(newKey())],
    ['no passphrase', 'ssh_private_key_passphrase_required', () => withKey(labKey('locked'))],
    ['wrong passphrase', 'ssh_private_key_passphrase_invalid', () => withKey(labKey('locked'), 'no')],
    [
      'wrong passphrase of a PKCS#8 key',
      'ssh_private_key_passphrase_invalid',
      () => withKey(exported('rsa', 'pkcs8', 'pass'), 'no'),
    ],
    [
      'wrong passphrase that seems to fit',
      'ssh_private_key_passphrase_invalid',
      () => withKey(openedByMany, '314'),
    ],
    ['damaged key: invalid private key', 'ssh_connect_failed', () => withKey('-----BEGIN SOMETHING-----')],
    ['a lost key: invalid private key', 'ssh_connect_failed', () => withKey(null)],
    ['refused port', 'ECONNREFUSED', () => ({ port: 1 })],
    ['refused port of a name with two addresses', 'ECONNREFUSED', () => ({ host: 'localhost', port: 1 })],
    // No name server is asked for this one: not every machine has one that answers.
    ['unknown name', 'ENOTFOUND', () => ({ host: 'nowhere..invalid' })],
  ])('%s', async (name, code, changes) => {
    const { port = ports.sshd as string, ...others } = changes();
    const knownHostPublicKey = Number(port) === 1 ? null : await hostKey(port);
    const config = labHost(port, { knownHostPublicKey, ...others });
    config.connectionRequestId = '';
    const result = await engine.connect(config);
    if (result.ok) throw new Error('It connected.');
    expect(result.error.code).toBe(code);
    if (code.startsWith('ssh_') && !['ssh_connect_failed', 'ssh_key_required'].includes(code)) {
      expect(result.error).toMatchObject({
        details: { hostId: config.hostId, host: config.host, port: config.port },
      });
    }
    expect(result.error.message).toMatch(name.split(': ')[1] ?? /./);
  });
});

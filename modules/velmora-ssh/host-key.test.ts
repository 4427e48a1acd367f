import { execFile as execFileWithCallback } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { promisify } from 'node:util';
import ssh2 from 'ssh2';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { ConnectResult } from '#contract/ssh/session.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine, labHost } from '#lab/lab-engine.ts';
import { startScriptedServer } from '#lab/scripted-server.ts';

const { engine, closed, hostKey, open, shows } = createLabEngine();
afterAll(() => engine.close());

const execFile = promisify(execFileWithCallback);
const { public: keyOfAnotherServer } = ssh2.utils.generateKeyPairSync('ed25519');
const codeOf = (result: ConnectResult) => (result.ok ? 'connected' : result.error.code);

test('a server hears nothing of the login before its key is accepted', async () => {
  const server = await startScriptedServer();
  const key = await hostKey(server.port);
  const connect = (knownHostPublicKey: string | null) =>
    engine.connect(labHost(server.port, { knownHostPublicKey }));

  expect(codeOf(await connect(null))).toBe('ssh_host_key_unknown');
  expect(codeOf(await connect(keyOfAnotherServer))).toBe('ssh_host_key_changed');
  expect(codeOf(await connect('what an older version stored'))).toBe('ssh_host_key_changed');
  expect(server.logins).toEqual([]);

  expect(codeOf(await connect(key))).toBe('connected');
  expect(server.logins).toEqual(['none']);
  server.close();
});

test('another key at a rekey ends the session', async () => {
  const server = await startScriptedServer();
  const id = await open(server.port);
  await shows(id, /ready/);
  server.changeHostKey();
  expect(await closed(id)).toMatchObject({ closeReason: 'transport-error', data: 'SSH host key changed.' });
  server.close();
});

describe.skipIf(!labWorksHere)('with OpenSSH', () => {
  let lab: Lab;
  let port: string;
  beforeAll(async () => {
    lab = await openLab();
    port = await lab.start('sshd');
  });
  afterAll(() => lab?.close());

  test('each of its keys is recognised, in every form in which it may be stored', async () => {
    for (const type of ['ed25519', 'ecdsa', 'rsa']) {
      const line = readFileSync(`${lab.folder}/sshd/keys/${type}.pub`, 'utf8');
      const base64 = line.split(' ')[1] as string;
      for (const stored of [line, base64, `example.org ${line}`]) {
        const result = await engine.connect(labHost(port, { knownHostPublicKey: stored, password: null }));
        expect(codeOf(result), stored).toBe('ssh_password_required');
      }
    }
  });

  test('a changed key comes with both fingerprints', async () => {
    const { stdout } = await execFile('ssh-keygen', ['-lf', `${lab.folder}/sshd/keys/ed25519.pub`]);
    const [, fingerprint] = stdout.split(' ');
    const result = await engine.connect(labHost(port, { knownHostPublicKey: keyOfAnotherServer }));
    expect(result).toMatchObject({
      ok: false,
      error: {
        code: 'ssh_host_key_changed',
        details: {
          host: '127.0.0.1',
          port: Number(port),
          algorithm: 'ssh-ed25519',
          fingerprintSHA256: fingerprint,
          previousAlgorithm: 'ssh-ed25519',
          previousFingerprintSHA256: expect.stringMatching(/^SHA256:.{43}$/),
        },
      },
    });
  });
});

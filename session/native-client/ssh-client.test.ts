/*
 * Checks what the SSH client makes of the native module's answers, with a fake platform in its
 * place. Failed connections have to reject with an error of the right kind, and the log has to
 * name the host without giving away a secret. Another test covers a build that has no module.
 */
import { inspect } from 'node:util';
import { expect, test, vi } from 'vitest';
import type { Platform } from '#contract/platform.ts';
import type { SSHHostConnection } from '#contract/ssh/connection.ts';
import type { ConnectError } from '#contract/ssh/session.ts';
import { installPlatform } from '#platform/platform.ts';
import { NativeSSHClient } from './ssh-client.ts';

/**
 * All values share the start "secret-", so one search of the log finds any of them. They are used
 * twice, in the config itself and in its jump host, to cover nested values too.
 */
const secrets = {
  password: 'secret-1',
  otpSecret: 'secret-2',
  proxyPassword: 'secret-3',
  startupCommand: 'secret-4',
};
const config = {
  protocol: 'ssh',
  hostId: 'h',
  host: 'example.org',
  port: 22,
  username: 'me',
  authMethod: 'password',
  privateKey: null,
  knownHostPublicKey: 'secret-5',
  jumpHosts: [secrets],
  notificationLabel: 'h',
  notificationPurpose: 'terminal',
  connectionRequestId: 's:1',
  ...secrets,
} as unknown as SSHHostConnection & Parameters<NativeSSHClient['connect']>[0];

function useModule(module: object | null) {
  installPlatform({ modules: { find: () => module } } as unknown as Platform);
}

const server = { hostId: 'h', host: 'example.org', port: 22 };
const key = {
  ...server,
  algorithm: 'ssh-ed25519',
  publicKey: 'k',
  fingerprintSHA256: 'f',
  fingerprintMD5: 'm',
};

// The third case has the code of a failed login but no details, so a plain error named after the
// code is expected.
test.each<[ConnectError, object]>([
  [
    { code: 'ssh_host_key_changed', message: '', details: key },
    {
      name: 'SSHHostKeyError',
      message: 'SSH host key changed.',
      details: { ...key, code: 'ssh_host_key_changed' },
    },
  ],
  [
    { code: 'ssh_auth_failed', message: '', details: server, debugLog: ['line'] },
    {
      name: 'SSHAuthenticationError',
      details: { ...server, code: 'ssh_auth_failed' },
      debugLog: ['line'],
    },
  ],
  [
    { code: 'ssh_auth_failed', message: 'refused' } as ConnectError,
    { name: 'ssh_auth_failed', message: 'refused' },
  ],
  [
    { code: 'ECONNREFUSED', message: 'refused', debugLog: ['line'] },
    { name: 'ECONNREFUSED', message: 'refused', debugLog: ['line'] },
  ],
])('a failed connection becomes an error of its kind: %o', async (error, expected) => {
  const log = [vi.spyOn(console, 'info'), vi.spyOn(console, 'error')];
  // Spies on the console keep their calls from one case to the next, so they are emptied first.
  for (const each of log) each.mockClear().mockImplementation(() => {});
  useModule({ listen: () => {}, connect: async () => ({ ok: false, error }) });
  await expect(new NativeSSHClient().connect(config)).rejects.toMatchObject(expected);
  // Without a limit on depth: by default inspect shortens deeply nested objects, and a secret in
  // there would go unnoticed.
  const logged = inspect(
    log.map((each) => each.mock.calls),
    { depth: null },
  );
  // Proves that something was logged, as an empty log would pass the next check as well.
  expect(logged).toContain('example.org');
  expect(logged).not.toContain('secret-');
});

test('without the module, calls say so', async () => {
  useModule(null);
  await expect(new NativeSSHClient().write('s', 'text')).rejects.toThrow('VelmoraSSH is not installed');
});

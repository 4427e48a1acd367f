import { expect, test, vi } from 'vitest';
import type { Platform } from '#contract/platform.ts';
import type { ConnectError } from '#contract/ssh/session.ts';
import { installPlatform } from '#platform/platform.ts';
import { NativeSSHClient } from './ssh-client.ts';

const config = {} as Parameters<NativeSSHClient['connect']>[0];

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
  useModule({ listen: () => {}, connect: async () => ({ ok: false, error }) });
  await expect(new NativeSSHClient().connect(config)).rejects.toMatchObject(expected);
});

test('without the module, calls say so', async () => {
  useModule(null);
  const told = vi.spyOn(console, 'error').mockReturnValue();
  await expect(new NativeSSHClient().write('s', 'text')).rejects.toThrow('VelmoraSSH is not installed');
  expect(told).toHaveBeenCalledOnce();
  told.mockRestore();
});

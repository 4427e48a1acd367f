import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import type { ModuleRegistry } from '../contract/platform.ts';
import { outputCredit } from '../contract/ssh/session.ts';
import { saveCredential } from '../core/credentials/credential-store.ts';
import type { HostInput } from '../core/hosts/host.ts';
import { saveHost } from '../core/hosts/host-store.ts';
import { i18n } from '../core/localization/i18n.ts';
import { startTestDatabase, type TestDatabase } from '../host/database/test-database.ts';
import { type Lab, labWorksHere, openLab } from '../lab/lab.ts';
import { createVelmoraSSH, type VelmoraSSHEngine } from '../modules/velmora-ssh/velmora-ssh.ts';
import type { ManagedSSHSession } from './managed-session.ts';
import { sshSessionManager as manager } from './session-manager.ts';

describe.runIf(labWorksHere)('sessions on a real server', () => {
  let lab: Lab;
  let data: TestDatabase;
  let module: VelmoraSSHEngine;
  let port: number;

  beforeAll(async () => {
    for (const level of ['info', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
    lab = await openLab();
    port = Number(await lab.start('sshd'));
    // Reads no key files yet.
    const keys = { privateKeyTypeForSave: async () => 'ed25519' };
    module = { ...keys, ...createVelmoraSSH({ folder: lab.folder }) };
    const modules = { find: () => module } as unknown as ModuleRegistry;
    data = await startTestDatabase(undefined, { modules });
    await i18n.changeLanguage('en-US');
  });
  afterEach(async () => {
    await Promise.all(manager.getSessionsSnapshot().map(({ id }) => manager.destroy(id)));
  });
  afterAll(async () => {
    await module.close();
    await data.remove();
    await lab.close();
  });

  const addHost = (changes: Partial<HostInput> = {}) =>
    saveHost({ name: 'lab', address: '127.0.0.1', port, authMode: 'manual', username: 'tester', ...changes });

  /** Resolves with the record once it fulfils this. */
  const session = (id: string, fulfils: (session: ManagedSSHSession) => unknown) =>
    new Promise<ManagedSSHSession>((resolve) => {
      const check = () => {
        const now = manager.getSession(id);
        if (!now || !fulfils(now)) return;
        unlisten();
        resolve(now);
      };
      const unlisten = manager.subscribeStore(check);
      check();
    });
  const isConnected = ({ status }: ManagedSSHSession) => status === 'connected';

  /** Opens a shell, trusting the server. */
  async function connect(changes: Partial<HostInput> = {}) {
    const host = await addHost({ password: 'pw-1', ...changes });
    const id = manager.openHostSession(host.id);
    await session(id, (each) => each.pendingHostKey || isConnected(each));
    await manager.acceptHostKey(id);
    await session(id, isConnected);
    return id;
  }

  test('asks for trust, then for the password until it is right, and reconnects with it', async () => {
    const host = await addHost();
    const id = manager.openHostSession(host.id);
    expect(manager.getSession(id)?.status).toBe('connecting');
    const { pendingHostKey } = await session(id, (each) => each.pendingHostKey);
    expect(pendingHostKey).toMatchObject({ code: 'ssh_host_key_unknown', host: '127.0.0.1', port });

    await manager.acceptHostKey(id);
    expect(manager.getSession(id)).toMatchObject({
      status: 'failed',
      pendingAuthentication: { type: 'password', username: 'tester', retry: false },
    });
    await manager.submitPassword(id, 'tester', 'wrong');
    expect(manager.getSession(id)?.pendingAuthentication).toMatchObject({ type: 'password', retry: true });
    await manager.submitPassword(id, ' tester ', 'pw-1');
    expect(manager.getSession(id)).toMatchObject({ status: 'connected', pendingAuthentication: null });

    await manager.disconnect(id);
    expect(manager.getSession(id)).toMatchObject({ status: 'disconnected', closeReason: 'user-disconnect' });
    expect(manager.openHostSession(host.id)).toBe(id);
    await session(id, isConnected);
  });

  test('asks for the passphrase of a key', async () => {
    const privateKey = await readFile(join(lab.folder, 'keys', 'locked'), 'utf8');
    const credential = await saveCredential({
      id: 'locked',
      name: 'locked',
      username: 'tester',
      authType: 'privateKey',
      privateKey,
    });
    const host = await addHost({ authMode: 'credential', credentialId: credential.id });
    const id = manager.openHostSession(host.id);
    await session(id, (each) => each.pendingAuthentication?.type === 'private-key-passphrase');
    await manager.submitPrivateKeyPassphrase(id, 'wrong');
    expect(manager.getSession(id)?.pendingAuthentication).toMatchObject({ retry: true });
    await manager.submitPrivateKeyPassphrase(id, 'secret pass');
    expect(manager.getSession(id)?.status).toBe('connected');
  });

  test('reports a server whose key has changed, and replaces the key', async () => {
    const other = Number(await lab.start('sshd.b'));
    const id = await connect({ port: other });
    const trusted = manager.getSession(id);
    await lab.stop('sshd.b');
    await session(id, ({ status }) => status === 'disconnected');
    await lab.start('sshd.c', { port: other });
    await manager.retry(id);
    const { pendingHostKey } = manager.getSession(id) as ManagedSSHSession;
    expect(pendingHostKey?.code).toBe('ssh_host_key_changed');
    expect(pendingHostKey?.previousFingerprintSHA256).not.toBe(pendingHostKey?.fingerprintSHA256);
    await manager.acceptHostKey(id);
    expect(manager.getSession(id)?.status).toBe('connected');
    expect(trusted?.nativeSessionId).not.toBe(manager.getSession(id)?.nativeSessionId);
  });

  test('drops an attempt that the user has given up', async () => {
    const host = await addHost({ password: 'pw-1' });
    const id = manager.openHostSession(host.id);
    const connecting = manager.retry(id);
    await manager.destroy(id);
    await connecting;
    expect(manager.getSessionsSnapshot()).toEqual([]);
  });

  test('lets the server wait until output is drawn, and keeps the newest of it for later listeners', async () => {
    const id = await connect();
    const acknowledge = vi.spyOn(module, 'acknowledgeOutput');
    const drawn: (() => void)[] = [];
    let isDrawing = false;
    let received = '';
    manager.subscribeOutput(id, async (text, replayed) => {
      if (!replayed) received += text;
      if (!isDrawing) await new Promise<void>((resolve) => drawn.push(resolve));
    });
    await manager.write(id, `stty -echo; head -c 3000000 /dev/zero | tr '\\0' x; echo; echo the end\r`);
    await vi.waitFor(() => expect(received.length).toBeGreaterThanOrEqual(outputCredit));
    await new Promise((resolve) => setTimeout(resolve, 200));
    expect(received.length).toBeLessThan(outputCredit + 1000);

    isDrawing = true;
    for (const resolve of drawn) resolve();
    await vi.waitFor(() => expect(received).toContain('x\r\nthe end\r\n'), 10_000);
    expect(received.length).toBeGreaterThan(3_000_000);

    const later = vi.fn();
    manager.subscribeOutput(id, later);
    expect(later.mock.calls).toEqual([[received.slice(-1_048_576), true]]);
    const acknowledged = () => acknowledge.mock.calls.reduce((sum, [, characters]) => sum + characters, 0);
    await vi.waitFor(() => expect(received.length - acknowledged()).toBeLessThan(65_536));
    expect(acknowledged()).toBeLessThanOrEqual(received.length);
  });
});

import { once } from 'node:events';
import { type AddressInfo, connect, createServer } from 'node:net';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import type { PortForwardConfig } from '#contract/ssh/port-forwards.ts';
import { labWorksHere } from '#lab/lab.ts';
import { type LabSessions, startLabSessions } from '#lab/lab-sessions.ts';
import { getVelmoraNativeModule } from './engine-client/engine.ts';
import type { ManagedSSHSession } from './managed-session.ts';
import { saveTerminalPreferences } from './terminal-preferences/terminal-preferences-store.host.ts';

describe.runIf(labWorksHere)('port forwards on a real server', () => {
  let sessions: LabSessions;
  let manager: LabSessions['manager'];
  let config: PortForwardConfig;
  const target = createServer((socket) => socket.end('hello'));

  beforeAll(async () => {
    for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
    sessions = await startLabSessions([100, 500, 1000, 2000, 4000, 8000]);
    manager = sessions.manager;
    target.listen(0, '127.0.0.1');
    await once(target, 'listening');
    const { port } = target.address() as AddressInfo;
    config = { mode: 'local', listenPort: 0, targetHost: '127.0.0.1', targetPort: port };
  });
  afterEach(() => sessions.destroyAll());
  afterAll(async () => {
    target.close();
    await sessions.close();
  });

  const openSession = () => sessions.connect({}, { purpose: 'port-forward' });
  const forwards = () => manager.getPortForwardsSnapshot();

  async function receivedThrough(port = 0): Promise<string> {
    const socket = connect(port, '127.0.0.1');
    const [received] = await once(socket, 'data');
    socket.destroy();
    return String(received);
  }

  test('a session lives as long as its forwards', async () => {
    const id = await openSession();
    const { hostId = '' } = manager.getSession(id) ?? {};
    expect(await manager.openPortForwardSession(hostId)).toBe(id);
    const one = await manager.startPortForward(id, config, 'rule');
    const two = await manager.startPortForward(id, config);
    expect(one).toMatchObject({ sessionId: id, ruleId: 'rule' });
    expect(await receivedThrough(two.listenPort)).toBe('hello');
    expect(forwards()).toHaveLength(2);
    expect(forwards().find(({ forwardId }) => forwardId === one.forwardId)?.ruleId).toBe('rule');

    await manager.stopPortForward(one.forwardId);
    expect(manager.getSession(id)?.status).toBe('connected');
    await manager.stopPortForward(two.forwardId);
    expect([manager.getSession(id), forwards()]).toEqual([null, []]);

    const terminal = await sessions.connect();
    const { forwardId } = await manager.startPortForward(terminal, config);
    await manager.stopPortForward(forwardId);
    expect(manager.getSession(terminal)?.status).toBe('connected');
  });

  test('one keeps its port while its connection is away, until it is switched off', async () => {
    const port = Number(await sessions.lab.start('sshd.b'));
    const id = await sessions.connect({ port }, { purpose: 'port-forward' });
    const { forwardId, listenPort } = await manager.startPortForward(id, config);
    await sessions.lab.stop('sshd.b');
    await vi.waitFor(() => expect(forwards()).toMatchObject([{ status: 'starting' }]), 5000);
    // Another user's program would get what the browser sends to the page behind it.
    const other = createServer();
    for (const address of ['127.0.0.1', '::1']) {
      other.listen(listenPort, address);
      expect((await once(other, 'error'))[0].code).toBe('EADDRINUSE');
    }
    await manager.stopPortForward(forwardId);
    await once(other.listen(listenPort, '127.0.0.1'), 'listening');
    other.close();
    expect([manager.getSession(id), forwards()]).toEqual([null, []]);
  });

  test('one that is switched off while it comes back stays off', async () => {
    const port = Number(await sessions.lab.start('sshd.b'));
    const id = await sessions.connect({ port }, { purpose: 'port-forward' });
    const { forwardId } = await manager.startPortForward(id, config);
    await sessions.lab.stop('sshd.b');
    await vi.waitFor(() => expect(forwards()).toMatchObject([{ status: 'starting' }]), 5000);
    const isBack = () => vi.waitFor(() => expect(forwards()).toMatchObject([{ status: 'running' }]), 10_000);
    vi.spyOn(getVelmoraNativeModule(), 'stopPortForward').mockImplementationOnce(isBack);
    const stopping = manager.stopPortForward(forwardId);
    await sessions.lab.start('sshd.b', { port });
    await stopping;
    expect([manager.getSession(id), forwards()]).toEqual([null, []]);
    await sessions.lab.stop('sshd.b');
  });

  test('one that ran in a host that was restarted comes back on its port, unless it was switched off', async () => {
    const id = await openSession();
    const session = manager.getSession(id) as ManagedSSHSession;
    const forward = await manager.startPortForward(id, config, 'rule');
    await manager.stopPortForward(forward.forwardId);
    manager.takeUpLostForwards([forward, { ...forward, sessionId: 'before' }]);
    manager.takeUpLost([session, { ...session, id: 'before' }]);
    const { listenPort } = forward;
    const back = { sessionId: 'before', ruleId: 'rule', status: 'running', listenPort };
    await vi.waitFor(() => expect(forwards()).toMatchObject([back]), 10_000);
  });

  test('they come back with a lost connection, and end with one that stays away', async () => {
    const port = Number(await sessions.lab.start('sshd.b'));
    const id = await sessions.connect({ port }, { purpose: 'port-forward' });
    const before = await manager.startPortForward(id, config, 'rule');
    await sessions.lab.stop('sshd.b');
    await vi.waitFor(() => expect(forwards()).toMatchObject([{ status: 'starting', ruleId: 'rule' }]), 5000);
    await sessions.lab.start('sshd.b', { port });
    await sessions.until(id, ({ status }) => status === 'connected');
    // The user is impatient: it stays one forward.
    const after = await manager.startPortForward(id, config, 'rule');
    expect(forwards()).toEqual([after]);
    expect(after.forwardId).not.toBe(before.forwardId);
    expect(after.listenPort).toBe(before.listenPort);
    expect(await receivedThrough(after.listenPort)).toBe('hello');

    // The connection breaks once more while the forward is starting.
    await sessions.lab.stop('sshd.b');
    let stopping: Promise<void> | undefined;
    const failing = vi.spyOn(getVelmoraNativeModule(), 'startPortForward').mockImplementation(async () => {
      stopping ??= sessions.lab.stop('sshd.b');
      throw new Error('session is not connected');
    });
    await sessions.lab.start('sshd.b', { port });
    await vi.waitFor(() => expect(failing).toHaveBeenCalled(), 10_000);
    await sessions.until(id, ({ status }) => status !== 'connected');
    failing.mockRestore();
    await stopping;
    await sessions.lab.start('sshd.b', { port });
    await vi.waitFor(() => expect(forwards()).toMatchObject([{ status: 'running' }]), 10_000);

    await saveTerminalPreferences({ autoReconnect: false });
    await sessions.lab.stop('sshd.b');
    await vi.waitFor(() => expect(manager.getSession(id)).toBeNull(), 10_000);
    expect(forwards()).toEqual([]);
  });
});

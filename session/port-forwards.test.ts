/*
 * Drives the switches of port forward rules against real lab servers, with a small local server as
 * the target behind the forwards. A test saves a host and a rule, switches the rule on and then
 * polls the manager's snapshot, as sessions and forwards change in their own time. Some tests also
 * ask the engine itself, so that a forward left over there would be noticed. One manager serves
 * them all, so each test ends with its rules off, its sessions destroyed and automatic
 * reconnecting on again.
 */
import { once } from 'node:events';
import { type AddressInfo, connect, createServer } from 'node:net';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { deleteHost, saveHost } from '#core/hosts/host-store.host.ts';
import { savePortForward } from '#core/port-forwards/port-forward-store.host.ts';
import { labWorksHere } from '#lab/lab.ts';
import { type LabSessions, startLabSessions } from '#lab/lab-sessions.ts';
import { getVelmoraNativeModule } from './engine-client/engine.ts';
import { isAsking, leftBehind, type ManagedSSHSession } from './managed-session.ts';
import type { ManagedPortForward } from './port-forwards.ts';
import { saveTerminalPreferences } from './terminal-preferences/terminal-preferences-store.host.ts';

describe.runIf(labWorksHere)('the switch of a port forward', () => {
  let sessions: LabSessions;
  let manager: LabSessions['manager'];
  // Greets whoever connects and hangs up, so "hello" read through a forward proves that the whole
  // way works.
  const target = createServer((socket) => socket.end('hello'));

  beforeAll(async () => {
    for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
    sessions = await startLabSessions([100, 500, 1000, 2000, 4000, 8000]);
    manager = sessions.manager;
    target.listen(0, '127.0.0.1');
    // The port is chosen by the system and can't be read before the server listens. `saveRule`
    // relies on it.
    await once(target, 'listening');
  });
  afterEach(async () => {
    // The list can also hold rules that went off by themselves and still say why.
    for (const { id } of forwards()) await manager.switchRuleOff(id);
    await sessions.destroyAll();
    // One of the tests turns this off.
    await saveTerminalPreferences({ autoReconnect: true });
  });
  afterAll(async () => {
    target.close();
    await sessions.close();
  });

  const forwards = () => manager.getPortForwardsSnapshot();
  // The list must have exactly these records in this order, but of each record just the named
  // fields are compared. It is polled for up to ten seconds.
  const shows = (...records: object[]) => vi.waitFor(() => expect(forwards()).toMatchObject(records), 10_000);
  const running = { runtime: { status: 'running' }, problem: null, offSince: null };
  // Still switched on, as `offSince` is null. The problem is left open, because a failed attempt
  // to reconnect may already have filled it in.
  const lost = { runtime: { status: 'starting' }, offSince: null };

  async function saveRule(id: string, hostId: string): Promise<void> {
    // The rule names no local port, so the tests read the one in use from the runtime.
    const { port } = target.address() as AddressInfo;
    await savePortForward({ id, name: id, type: 'local', hostId, remoteHost: '127.0.0.1', remotePort: port });
  }
  /** Of a host that is known by now, on a port that may change. */
  async function switchOn(id: string, port?: number): Promise<ManagedPortForward> {
    // Without a port the field is left out, so the default of `addHost` isn't overwritten with
    // undefined.
    const host = await sessions.addHost({ password: 'pw-1', ...(port && { port }) });
    await saveRule(id, host.id);
    manager.switchRuleOn(id);
    // Switching on returns before the rule has a session, so its id has to be waited for.
    await vi.waitFor(() => expect(forwards().find((each) => each.id === id)?.sessionId).toBeTruthy());
    const { sessionId } = forwards().find((each) => each.id === id) as ManagedPortForward;
    const session = await sessions.until(sessionId ?? '', (each) => each.status !== 'connecting');
    // A server whose key isn't known yet holds the connection until the user accepts it. For a
    // known one this step falls away.
    if (isAsking(session)) await manager.acceptHostKey(session.id, sessions.askedBy(session.id));
    await vi.waitFor(() => expect(forwards().find((each) => each.id === id)).toMatchObject(running), 10_000);
    return forwards().find((each) => each.id === id) as ManagedPortForward;
  }
  async function receivedThrough({ runtime }: ManagedPortForward): Promise<string> {
    const socket = connect(runtime?.listenPort ?? 0, '127.0.0.1');
    // `once` rejects if the socket reports an error first, so a refused connection fails the test
    // at once.
    const [received] = await once(socket, 'data');
    socket.destroy();
    return String(received);
  }

  test('opens one session for all of a host, which asks its user and ends with the last', async () => {
    const host = await sessions.addHost({
      password: 'pw-1',
      port: Number(await sessions.lab.start('sshd.c')),
    });
    // All three are switched on without waiting, so they meet while the host has no connection
    // yet.
    for (const id of ['a', 'b', 'c']) {
      await saveRule(id, host.id);
      manager.switchRuleOn(id);
    }
    // Comparing the whole list shows both that there is a single session and that it is asking.
    await vi.waitFor(() => expect(manager.getSessionsSnapshot().map(isAsking)).toEqual([true]), 10_000);
    const [{ id: sessionId }] = manager.getSessionsSnapshot() as [ManagedSSHSession];
    // Switched off while the question is open, which must neither end the session for the others
    // nor let this forward start later.
    await manager.switchRuleOff('c');
    await manager.acceptHostKey(sessionId, sessions.askedBy(sessionId));
    await shows({ id: 'a', sessionId, ...running }, { id: 'b', sessionId, ...running });
    expect(await receivedThrough(forwards()[1] as ManagedPortForward)).toBe('hello');
    await manager.switchRuleOff('a');
    // `b` still needs the session, so the end of `a` must not close it.
    expect(manager.getSession(sessionId)?.status).toBe('connected');
    // By now the host is another server.
    await saveHost({ ...host, port: sessions.port, password: 'pw-1' });
    // The host id is the same but the port has changed, so this rule must not join the session
    // that `b` uses.
    manager.switchRuleOn('c');
    await shows(
      { id: 'b', sessionId, ...running },
      { id: 'c', sessionId: expect.not.stringMatching(sessionId) },
    );
    await manager.switchRuleOff('c');
    await manager.switchRuleOff('b');
    expect([manager.getSessionsSnapshot(), forwards()]).toEqual([[], []]);
  });

  test('stands as it was put last, however quickly, and whatever is under way', async () => {
    const { id } = await switchOn('a');
    // Taken before the spy is set, so that the delayed start can still call the function behind
    // it.
    const { startPortForward } = getVelmoraNativeModule();
    const slow = Promise.withResolvers<void>();
    const starting = vi.spyOn(getVelmoraNativeModule(), 'startPortForward');
    // Just the first start is held back until `slow` resolves. Later ones go straight through.
    starting.mockImplementationOnce(async (...forward) => {
      await slow.promise;
      return startPortForward(...forward);
    });
    await manager.switchRuleOff(id);
    manager.switchRuleOn(id);
    await vi.waitFor(() => expect(starting).toHaveBeenCalled(), 10_000);
    // Has to return while that start is still held back, since `slow` is released further down.
    // Otherwise the test would hang here.
    await manager.switchRuleOff(id);
    manager.switchRuleOn(id);
    slow.resolve();
    await shows({ id, ...running });
    // The delayed start and the repeated switching must leave one forward in the engine, not two.
    expect(await getVelmoraNativeModule().listPortForwards()).toHaveLength(1);

    // None of the three is awaited, so they overlap. The last one says off, and that has to win.
    void manager.switchRuleOff(id);
    manager.switchRuleOn(id);
    void manager.switchRuleOff(id);
    await vi.waitFor(() => expect(manager.getSessionsSnapshot()).toEqual([]), 10_000);
    expect(forwards()).toEqual([]);
    expect(await getVelmoraNativeModule().listPortForwards()).toEqual([]);
  });

  test('keeps it on with its port while its connection is away, until it is put off', async () => {
    // A server of its own can be stopped without cutting other connections.
    const port = Number(await sessions.lab.start('sshd.b'));
    const { id, runtime } = await switchOn('a', port);
    const listenPort = runtime?.listenPort ?? 0;
    await sessions.lab.stop('sshd.b');
    await shows({ id, ...lost });
    // Another user's program would get what the browser sends to the page behind it.
    const other = createServer();
    // The port must stay taken on both loopback addresses while there is no connection behind it.
    for (const address of ['127.0.0.1', '::1']) {
      other.listen(listenPort, address);
      // When the awaited event is "error" itself, `once` resolves with its arguments, so the error
      // is at index 0.
      expect((await once(other, 'error'))[0].code).toBe('EADDRINUSE');
    }
    // A failed attempt to reconnect is shown as a problem but doesn't switch the rule off.
    await shows({ id, ...lost, problem: expect.stringContaining('refused') });

    // It breaks once more while the forward comes back.
    let stopping: Promise<void> | undefined;
    const failing = vi.spyOn(getVelmoraNativeModule(), 'startPortForward').mockImplementation(async () => {
      // The first failing start stops the server, and further ones reuse the same promise instead
      // of stopping it again.
      stopping ??= sessions.lab.stop('sshd.b');
      throw new Error('session is not connected');
    });
    await sessions.lab.start('sshd.b', { port });
    await vi.waitFor(() => expect(failing).toHaveBeenCalled(), 10_000);
    // Put back before the server returns, so that the next attempt can succeed.
    failing.mockRestore();
    // The old server has to be gone before another can take its port.
    await stopping;
    await sessions.lab.start('sshd.b', { port });
    await shows({ id, ...running, runtime: { status: 'running', listenPort } });
    expect(await receivedThrough(forwards()[0] as ManagedPortForward)).toBe('hello');

    await sessions.lab.stop('sshd.b');
    await shows({ id, ...lost });
    await manager.switchRuleOff(id);
    // Listening works now, which shows that switching off during the loss has released the port.
    await once(other.listen(listenPort, '127.0.0.1'), 'listening');
    other.close();
    expect([manager.getSessionsSnapshot(), forwards()]).toEqual([[], []]);
  });

  test('says why it went off, and finds the former port again', async () => {
    const unreachable = await sessions.addHost({ port: 1 });
    // These rules never get to run, so `switchOn`, which waits for that, can't be used for them.
    for (const [hostId, problem] of [
      [unreachable.id, expect.stringContaining('refused')],
      ['zorvane:gone/x', 'The Zorvane instance does not exist. Select it again.'],
    ]) {
      await saveRule('a', hostId);
      manager.switchRuleOn('a');
      await shows({ id: 'a', sessionId: null, runtime: null, problem, offSince: expect.any(Number) });
      // A rule that never ran leaves the list as soon as its problem has been read. The one below,
      // which did run, keeps its row.
      manager.markAsTold('a');
      expect(forwards()).toEqual([]);
    }

    const port = Number(await sessions.lab.start('sshd.b'));
    const { id, runtime } = await switchOn('a', port);
    // With this off, a lost connection is final, so the forward goes off instead of waiting.
    await saveTerminalPreferences({ autoReconnect: false });
    await sessions.lab.stop('sshd.b');
    const off = { id, sessionId: null, problem: 'The connection has been lost. Reconnect and try again.' };
    await shows({ ...off, offSince: expect.any(Number), isTold: false });
    expect(manager.getSessionsSnapshot()).toEqual([]);
    // Its row still says so once the user has read it.
    manager.markAsTold(id);
    expect(forwards()).toMatchObject([{ ...off, isTold: true }]);
    await sessions.lab.start('sshd.b', { port });
    manager.switchRuleOn(id);
    // The rule names no local port, so getting the same number again shows that the former one was
    // remembered.
    await shows({ ...running, runtime: { status: 'running', listenPort: runtime?.listenPort } });
  });

  test('goes off when its host has moved, as it was meant for another server', async () => {
    await sessions.connect();
    const { id, sessionId } = await switchOn('a', Number(await sessions.lab.start('sshd.b')));
    const { hostId = '' } = manager.getSession(sessionId ?? '') ?? {};
    // Saving under the same id points the host at another server, while `a` still runs over its
    // old connection.
    await sessions.addHost({ id: hostId, password: 'pw-1' });
    await saveRule('b', hostId);
    await shows({ id, ...running });
    // The move shows its effect on `a` here, when it would have to reconnect.
    await sessions.lab.stop('sshd.b');
    // One that is switched on by now is meant for the new one.
    manager.switchRuleOn('b');
    const problem = expect.stringContaining('another server');
    await shows({ id, sessionId: null, problem, offSince: expect.any(Number) }, { id: 'b', ...running });
  });

  test('goes off with its host, and with no other', async () => {
    const kept = await switchOn('a');
    const other = await switchOn('b', Number(await sessions.lab.start('sshd.b')));
    // Deletes the host of `b` alone. `a` has to stay as it was, and the session of `b` has to go
    // along with its forward.
    await deleteHost(manager.getSession(other.sessionId ?? '')?.hostId ?? '');
    await vi.waitFor(() => expect(forwards()).toMatchObject([{ id: kept.id, ...running }]));
    await vi.waitFor(() => expect(manager.getSession(other.sessionId ?? '')).toBeNull());
  });

  test('stands in the next host as it stood, and its forward has its port', async () => {
    const forward = await switchOn('a');
    const session = manager.getSession(forward.sessionId ?? '') as ManagedSSHSession;
    // `forward` and `session` were read before this, so they still describe the running state that
    // the next host is given.
    await manager.switchRuleOff('a');
    await saveRule('b', session.hostId);
    // Sessions come first, because the forward taken up afterwards refers to this one by its id.
    manager.takeUpSessions([leftBehind(session)]);
    // The host was killed before it had written down the other one's session.
    manager.takeUpPortForwards([forward, { ...forward, id: 'b', sessionId: 'unknown', lastPort: 0 }]);
    const { id: sessionId } = session;
    // `b` came with an unknown session and still ends up in the one of its host. It had no last
    // port, so its port isn't compared, whereas `a` must have its former one.
    await shows(
      { id: 'a', sessionId, ...running, lastPort: forward.lastPort },
      { id: 'b', sessionId, ...running },
    );
  });
});

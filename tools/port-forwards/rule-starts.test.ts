import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';
import { labWorksHere } from '#lab/lab.ts';
import { type LabSessions, startLabSessions } from '#lab/lab-sessions.ts';
import { isAsking, RuleStarts } from './rule-starts.ts';

describe.runIf(labWorksHere)('the switch of a port forward', () => {
  let sessions: LabSessions;
  let manager: LabSessions['manager'];
  let starts: RuleStarts;
  const failures: string[] = [];

  beforeAll(async () => {
    for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
    sessions = await startLabSessions();
    manager = sessions.manager;
    starts = new RuleStarts(manager, (reason) => failures.push(reason));
  });
  afterEach(async () => {
    await sessions.destroyAll();
    failures.length = 0;
  });
  afterAll(() => sessions.close());

  const rule = (id: string, hostId: string): PortForwardRule => ({
    id,
    name: id,
    type: 'local',
    hostId,
    autoStart: false,
    localPort: 0,
    remoteHost: 'localhost',
    remotePort: sessions.port,
    createdAt: 0,
    updatedAt: 0,
  });
  const running = () => manager.getPortForwardsSnapshot().map(({ ruleId }) => ruleId);
  const untilAsked = () =>
    vi.waitFor(() => {
      const [session] = manager.getSessionsSnapshot();
      expect(session && isAsking(session)).toBe(true);
      return session?.id ?? '';
    }, 10_000);

  test('waits for the answers of the user; two rules share the session', async () => {
    const leave = starts.watch();
    const { id } = await sessions.addHost({ password: 'pw-1' });
    const both = Promise.all([starts.start(rule('a', id)), starts.start(rule('b', id))]);
    const sessionId = await untilAsked();
    expect(starts.get().map(({ ruleId }) => ruleId)).toEqual(['a', 'b']);
    starts.cancel(({ ruleId }) => ruleId === 'b');
    await manager.acceptHostKey(sessionId);
    await both;
    expect([running(), starts.get(), failures]).toEqual([['a'], [], []]);
    leave();
  });

  test('a question that nobody sees ends the start, and the session with it', async () => {
    const leave = starts.watch();
    const { id } = await sessions.addHost({ password: 'wrong' });
    const started = starts.start(rule('a', id));
    const sessionId = await untilAsked();
    leave();
    await started;
    await vi.waitFor(() => expect(manager.getSession(sessionId)).toBe(null));
    expect(failures).toEqual([]);
  });

  test('says why there is no forward', async () => {
    const { id } = await sessions.addHost({ port: 1 });
    await starts.start(rule('a', id));
    await starts.start(rule('a', 'zorvane:gone/x'));
    expect(failures).toEqual([
      expect.stringContaining('refused'),
      'The Zorvane instance does not exist. Select it again.',
    ]);
  });
});

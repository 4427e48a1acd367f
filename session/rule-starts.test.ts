/*
 * Drives rule starts against sessions of the lab and compares two lists: the forwards that the
 * manager runs, and the starts that are pending or have failed. A start that succeeds moves its
 * rule from the second list to the first. The tests share one manager and one set of starts.
 * Sessions are destroyed after each test, but entries among the starts are not, so each test has
 * to leave that list empty.
 */
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';
import { labWorksHere } from '#lab/lab.ts';
import { type LabSessions, startLabSessions } from '#lab/lab-sessions.ts';
import { isAsking } from './managed-session.ts';
import { createRuleStarts } from './rule-starts.ts';
import { saveTerminalPreferences } from './terminal-preferences/terminal-preferences-store.host.ts';

describe.runIf(labWorksHere)('the switch of a port forward', () => {
  let sessions: LabSessions;
  let manager: LabSessions['manager'];
  let starts: ReturnType<typeof createRuleStarts>;

  beforeAll(async () => {
    for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
    sessions = await startLabSessions();
    manager = sessions.manager;
    starts = createRuleStarts(manager);
  });
  afterEach(() => sessions.destroyAll());
  afterAll(() => sessions.close());

  // With local port 0 any free one will do, so rules don't compete for a port.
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
  // Looks at the first session only, so no other may be open. The failing `expect` is what makes
  // `waitFor` try again.
  const untilAsked = () =>
    vi.waitFor(() => {
      const [session] = manager.getSessionsSnapshot();
      expect(session && isAsking(session)).toBe(true);
      return session?.id ?? '';
    }, 10_000);

  test('waits for the answers of the user; two rules share the session', async () => {
    const { id } = await sessions.addHost({ password: 'pw-1' });
    // Not awaited yet: neither start can end before the question below is answered.
    const both = Promise.all([starts.start(rule('a', id)), starts.start(rule('b', id))]);
    const sessionId = await untilAsked();
    expect(starts.get().map(({ ruleId }) => ruleId)).toEqual(['a', 'b']);
    // Ends b's wait and its hold on the session. The hold of a must keep the session through the
    // release that follows.
    starts.cancel('b');
    // As when a forward that shared it is switched off.
    await manager.releasePortForwardSessionIfIdle(sessionId);
    await manager.acceptHostKey(sessionId, sessions.askedBy(sessionId));
    await both;
    expect([running(), starts.get()]).toEqual([['a'], []]);
  });

  test('a start that is cancelled at a question takes its session along', async () => {
    const { id } = await sessions.addHost({ password: 'wrong' });
    const started = starts.start(rule('a', id));
    const sessionId = await untilAsked();
    starts.cancel('a');
    await started;
    // The start lets go of its session without waiting for it to end, so the session may outlast
    // it a little.
    await vi.waitFor(() => expect(manager.getSession(sessionId)).toBe(null));
    expect(starts.get()).toEqual([]);
  });

  test('that is put on again while its last start still ends is on', async () => {
    const { id } = await sessions.addHost({ password: 'pw-1' });
    const { startPortForward } = manager;
    const slow = Promise.withResolvers<void>();
    // Keeps the first start inside this call until `slow` resolves. Only one call is replaced, so
    // the second start goes the usual way.
    const asked = vi.spyOn(manager, 'startPortForward').mockImplementationOnce(async (...forward) => {
      await slow.promise;
      return startPortForward(...forward);
    });
    const first = starts.start(rule('a', id));
    await vi.waitFor(() => expect(asked).toHaveBeenCalled(), 10_000);
    starts.cancel('a');
    // Is listed at once but waits for the first to end. That one then finds its signal aborted,
    // stops its own forward and leaves the new entry alone.
    const again = starts.start(rule('a', id));
    expect(starts.get()).toMatchObject([{ ruleId: 'a', failure: null }]);
    slow.resolve();
    await Promise.all([first, again]);
    expect([running(), starts.get()]).toEqual([['a'], []]);
  });

  test('says why there is no forward, or no longer one', async () => {
    const { id } = await sessions.addHost({ port: 1 });
    const failure = () => starts.get().map((start) => start.failure);
    await starts.start(rule('a', id));
    expect(failure()).toEqual([expect.stringContaining('refused')]);
    // Only a pending start blocks another, so a failed rule can be started again, and the new
    // reason replaces the old.
    await starts.start(rule('a', 'zorvane:gone/x'));
    expect(failure()).toEqual(['The Zorvane instance does not exist. Select it again.']);
    // This rule never ran, so its failure has no `endedAt` and is forgotten altogether.
    starts.cancel('a');
    expect(starts.get()).toEqual([]);

    const port = Number(await sessions.lab.start('sshd.b'));
    const host = await sessions.addHost({ port, password: 'pw-1' });
    const started = starts.start(rule('a', host.id));
    const sessionId = await untilAsked();
    await manager.acceptHostKey(sessionId, sessions.askedBy(sessionId));
    await started;
    expect([running(), failure()]).toEqual([['a'], []]);
    // Has to come before the server stops: the lost connection is then given up, not awaited.
    await saveTerminalPreferences({ autoReconnect: false });
    await sessions.lab.stop('sshd.b');
    const lost = 'The connection has been lost. Reconnect and try again.';
    await vi.waitFor(() => expect(failure()).toEqual([lost]), 5000);
    expect(running()).toEqual([]);
    // Its row still says so once the user has read it.
    starts.cancel('a');
    expect(starts.get()).toMatchObject([{ ruleId: 'a', failure: lost, isTold: true }]);
    // On the same port, since the saved host still points there.
    await sessions.lab.start('sshd.b', { port });
    await starts.start(rule('a', host.id));
    expect([running(), starts.get()]).toEqual([['a'], []]);
  });
});

import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { awayLimit, leftLimit } from '#contract/link.ts';
import { saveHost } from '#core/hosts/host-store.host.ts';
import { savePortForward } from '#core/port-forwards/port-forward-store.host.ts';
import { labWorksHere } from '#lab/lab.ts';
import { type LabSessions, startLabSessions } from '#lab/lab-sessions.ts';
import { platform } from '#platform/platform.ts';
import { switchRuleOn } from './commands/port-forward-commands.host.ts';
import {
  closeSession,
  hasSavedPassword,
  openSession,
  typeSavedPassword,
} from './commands/session-commands.host.ts';
import { getVelmoraNativeModule } from './engine-client/engine.ts';
import { hostSessions } from './host-sessions.ts';
import { keepRunning } from './keep-running.ts';
import type { LeftScreen } from './keep-screens.ts';
import { newSession, noConnection, questionOf } from './managed-session.ts';
import { RunningRecords } from './running-records.ts';
import { portForwardsState, sessionsState, transfersState } from './session-states.ts';
import type { SFTPTransfer } from './sftp-transfer.ts';
import { saveTerminalPreferences } from './terminal-preferences/terminal-preferences-store.host.ts';

describe.runIf(labWorksHere)('the sessions of the host', () => {
  let sessions: LabSessions;
  beforeAll(async () => {
    for (const level of ['info', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
    sessions = await startLabSessions();
  });
  afterAll(() => sessions.close());

  test('end with the passwords typed for them when no page comes any more', async () => {
    const { id: hostId } = await sessions.addHost();
    const shows = (record: object) =>
      vi.waitFor(() => expect(sessionsState.get()).toMatchObject([record]), 10_000);
    hostSessions.begin('s', { hostId, purpose: 'terminal', protocol: 'ssh' });
    await shows({ pendingHostKey: expect.anything() });
    const asked = () => {
      const session = hostSessions.getSession('s');
      return (session && questionOf(session)?.id) ?? '';
    };
    await hostSessions.acceptHostKey('s', asked());
    await hostSessions.submitPassword('s', asked(), 'tester', 'pw-1');
    await shows({ status: 'connected' });
    await hostSessions.retry('s');
    await shows({ status: 'connected' });

    await sessions.pagesStayAway();
    const error = 'Nobody opened Velmora for 4 days.';
    const ended = { status: 'disconnected', closeReason: 'unattended', error, pendingAuthentication: null };
    expect(sessionsState.get()).toMatchObject([ended]);
    await hostSessions.resume('s');
    await shows({ status: 'failed', pendingAuthentication: { type: 'password', retry: false } });
  });

  test('type the password of a host only on the server that it is for', async () => {
    const host = await sessions.addHost({ password: 'pw-1' });
    hostSessions.begin('p', { hostId: host.id, purpose: 'terminal', protocol: 'ssh' });
    await vi.waitFor(() => expect(hostSessions.getSession('p')?.status).toBe('connected'), 10_000);
    expect(await hasSavedPassword('p')).toBe(true);
    const former = hostSessions.getSession('p')?.nativeSessionId ?? '';
    await hostSessions.retry('p');
    await expect(typeSavedPassword('p', former)).rejects.toThrow('not connected');
    await saveHost({ ...host, address: 'elsewhere.example', password: 'another' });
    await expect(hasSavedPassword('p')).rejects.toThrow('terminalDock:passwordOfOtherServer');
    await hostSessions.destroy('p');
  });

  test('go on in the next host as the last one has left them, with what they have shown', async () => {
    const { id: hostId } = await sessions.addHost({ password: 'pw-1' });
    const open = (id: string) => openSession(id, { hostId, purpose: 'terminal', protocol: 'ssh' });
    const statuses = () =>
      Object.fromEntries(hostSessions.getSessionsSnapshot().map(({ id, status }) => [id, status]));
    await hostSessions.destroy('s');
    const end = await keepRunning(async () => {});
    await Promise.all(['one', 'two', 'closed'].map(open));
    const areConnected = { one: 'connected', two: 'connected' };
    await vi.waitFor(() => expect(statuses()).toMatchObject(areConnected), 10_000);
    await hostSessions.write('one', 'echo be""fore\r');
    const shown = async () =>
      (await getVelmoraNativeModule().readScreens()).find(({ screenId }) => screenId === 'one')?.text;
    await vi.waitFor(async () => expect(await shown()).toContain('before'), 10_000);
    // A host that is killed can't write it any more.
    const kept = () => new RunningRecords<LeftScreen>('screens').read();
    await vi.waitFor(
      async () => expect((await kept()).find(({ id }) => id === 'one')?.text).toContain('before'),
      10_000,
    );
    await Promise.all([end(), closeSession('closed')]);
    for (const id of Object.keys(statuses())) await hostSessions.destroy(id);

    // The library has been moved since.
    const { cacheDirectory, writeText } = platform().files;
    const copy = (folder: string, name: string) => `${folder}/picked/a/${name}`;
    await writeText(copy(cacheDirectory, 'kept'), '');
    const uploads = ['kept', 'lost'].map((id) => ({ id, localPath: copy('file:///old/place/cache', id) }));
    const transfers = new RunningRecords<Partial<SFTPTransfer> & { id: string }>('transfers');
    transfers.keep([
      { id: 'of a strange version' },
      ...uploads.map((each) => ({ ...each, direction: 'upload', status: 'failed', error: 'full' }) as const),
    ]);
    await transfers.written();

    const clearFiles = vi.fn().mockRejectedValue(new Error('no access'));
    const endNext = await keepRunning(clearFiles);
    expect(clearFiles.mock.calls).toEqual([[[copy(cacheDirectory, 'kept'), copy(cacheDirectory, 'lost')]]]);
    expect(transfersState.get()).toMatchObject([
      { id: 'lost', localPath: '', error: expect.stringContaining('window') },
      { id: 'kept', localPath: copy(cacheDirectory, 'kept'), error: 'full' },
    ]);
    expect(statuses()).toEqual({ one: 'disconnected', two: 'disconnected' });
    await vi.waitFor(() => expect(statuses()).toEqual(areConnected), 10_000);
    expect(await shown()).toContain('before');

    await savePortForward({ id: 'web', name: 'web', type: 'dynamic', hostId });
    await switchRuleOn('web');
    const forward = () => portForwardsState.get()[0];
    await vi.waitFor(() => expect(forward()?.runtime?.status).toBe('running'), 10_000);
    await saveTerminalPreferences({ autoReconnect: false });
    const lost = { ...noConnection, status: 'disconnected', closeReason: 'transport-error' } as const;
    hostSessions.takeUpSessions([
      newSession('lost', { hostId, purpose: 'terminal', protocol: 'ssh', ...lost }),
    ]);
    await sessions.pagesStayAway();
    const areLeft = { one: 'disconnected', two: 'disconnected', lost: 'disconnected' };
    expect(statuses()).toEqual(areLeft);
    const problem = 'Nobody opened Velmora for 4 days.';
    // The next login begins below it.
    await vi.waitFor(async () => expect(await shown()).toMatch(/before.*\r\nNobody opened.*\r\n/s));
    expect(forward()).toMatchObject({ problem, offSince: expect.any(Number), isTold: false });
    await endNext();

    // Nor does anything else bring them back but their user, who still finds what they had shown.
    for (const id of Object.keys(areLeft)) await hostSessions.destroy(id);
    const endLast = await keepRunning(async () => {});
    hostSessions.reconnectNow();
    await new Promise((resolve) => setTimeout(resolve, 100));
    expect(statuses()).toEqual(areLeft);
    expect(await shown()).toContain('before');
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + leftLimit - awayLimit });
    await sessions.pagesStayAway();
    expect(statuses()).toEqual(areLeft);
    vi.setSystemTime(Date.now() + 2 * awayLimit);
    await sessions.pagesStayAway();
    vi.useRealTimers();
    expect(statuses()).toEqual({});
    expect(await shown()).toBeUndefined();
    await endLast();
  });
});

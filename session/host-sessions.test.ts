import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { saveHost } from '#core/hosts/host-store.host.ts';
import { labWorksHere } from '#lab/lab.ts';
import { type LabSessions, startLabSessions } from '#lab/lab-sessions.ts';
import { hasSavedPassword } from './commands/session-commands.host.ts';
import { hostSessions } from './host-sessions.ts';
import { questionOf } from './managed-session.ts';
import { sessionsState } from './session-states.ts';

describe.runIf(labWorksHere)('the sessions of the host', () => {
  let sessions: LabSessions;
  beforeAll(async () => {
    for (const level of ['info', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
    sessions = await startLabSessions();
  });
  afterAll(() => sessions.close());

  test('end with the passwords typed for them when no page comes any more', async () => {
    const { id: hostId } = await sessions.addHost();
    const open = () => hostSessions.begin('s', { hostId, purpose: 'terminal', protocol: 'ssh' });
    const shows = (record: object) =>
      vi.waitFor(() => expect(sessionsState.get()).toMatchObject([record]), 10_000);
    open();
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
    expect(sessionsState.get()).toEqual([]);
    // The page of that time comes after all.
    open();
    await shows({ status: 'failed', pendingAuthentication: { type: 'password', retry: false } });
  });

  test('type the password of a host only on the server that it is for', async () => {
    const host = await sessions.addHost({ password: 'pw-1' });
    hostSessions.begin('p', { hostId: host.id, purpose: 'terminal', protocol: 'ssh' });
    await vi.waitFor(() => expect(hostSessions.getSession('p')?.status).toBe('connected'), 10_000);
    expect(await hasSavedPassword('p')).toBe(true);
    await saveHost({ ...host, address: 'elsewhere.example', password: 'another' });
    await expect(hasSavedPassword('p')).rejects.toThrow('terminalDock:passwordOfOtherServer');
    await hostSessions.destroy('p');
  });
});

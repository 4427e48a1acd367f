/*
 * Runs the session manager against real SSH servers that the lab starts, and is skipped where the
 * lab doesn't work. One manager serves all the tests, and its sessions are destroyed after each of
 * them. A test usually opens a session, waits until its record shows a certain state, answers
 * through the manager and reads the record again. No wait is needed after an awaited answer or
 * retry, because these settle only once the attempt has connected, failed or asked something.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { outputCredit } from '#contract/ssh/session.ts';
import { saveCredential } from '#core/credentials/credential-store.host.ts';
import type { Host } from '#core/hosts/host.ts';
import { getHost, saveHost } from '#core/hosts/host-store.host.ts';
import { labWorksHere } from '#lab/lab.ts';
import { type LabSessions, startLabSessions } from '#lab/lab-sessions.ts';
import { getVelmoraNativeModule } from './engine-client/engine.ts';
import { leftBehind, type ManagedSSHSession } from './managed-session.ts';
import { listSessionHistories } from './recent-connections.host.ts';

describe.runIf(labWorksHere)('sessions on a real server', () => {
  let sessions: LabSessions;
  let manager: LabSessions['manager'];

  beforeAll(async () => {
    for (const level of ['info', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
    sessions = await startLabSessions();
    manager = sessions.manager;
  });
  afterEach(() => sessions.destroyAll());
  afterAll(() => sessions.close());

  test('asks for trust, then for the password until it is right, and reconnects with it', async () => {
    const host = await sessions.addHost();
    const id = manager.openHostSession(host.id);
    // The record is there as soon as the id is returned, because the store gets it before the
    // connection starts.
    expect(manager.getSession(id)?.status).toBe('connecting');
    const { pendingHostKey } = await sessions.until(id, (each) => each.pendingHostKey);
    expect(pendingHostKey).toMatchObject({
      code: 'ssh_host_key_unknown',
      host: '127.0.0.1',
      port: sessions.port,
    });

    await manager.acceptHostKey(id, sessions.askedBy(id));
    expect(manager.getSession(id)).toMatchObject({
      status: 'failed',
      pendingAuthentication: { type: 'password', username: 'tester', retry: false },
    });
    // Each attempt asks a question with an id of its own, so the id is read anew for every answer.
    // An answer to an older question would be ignored without an error.
    await manager.submitPassword(id, sessions.askedBy(id), 'tester', 'wrong');
    expect(manager.getSession(id)?.pendingAuthentication).toMatchObject({ type: 'password', retry: true });
    // The spaces around the name are trimmed before the login; a password is passed on as typed.
    await manager.submitPassword(id, sessions.askedBy(id), ' tester ', 'pw-1');
    expect(manager.getSession(id)).toMatchObject({ status: 'connected', pendingAuthentication: null });

    await sessions.disconnect(id);
    expect(manager.getSession(id)).toMatchObject({ status: 'disconnected', closeReason: 'user-disconnect' });
    // The saved host has not changed since, so the typed password is still remembered and nothing
    // is asked.
    await manager.retry(id);
    expect(manager.getSession(id)?.status).toBe('connected');
  });

  test('blames nobody when a host without a password wants one', async () => {
    const host = await sessions.addHost({ authMode: 'passwordless' });
    const id = manager.openHostSession(host.id);
    const { pendingAuthentication } = await sessions.until(id, (each) => each.pendingAuthentication);
    // No password was given by anyone, so the first question must not look like a second try.
    expect(pendingAuthentication).toMatchObject({ type: 'password', retry: false });
  });

  test('takes a login that was corrected in the saved host for newer than the typed one', async () => {
    await sessions.connect();
    const host = await sessions.addHost({ username: '' });
    const id = manager.openHostSession(host.id);
    await sessions.until(id, (each) => each.pendingAuthentication?.type === 'username');
    await manager.submitUsername(id, sessions.askedBy(id), 'tseter');
    expect(manager.getSession(id)?.pendingAuthentication).toMatchObject({ username: 'tseter' });
    // A typed name normally wins over the saved one. The changed login text makes the next
    // connection drop what was typed; otherwise it would try "tseter" again.
    await saveHost({ ...host, username: 'tester', password: 'pw-1' });
    await manager.retry(id);
    expect(manager.getSession(id)?.status).toBe('connected');
  });

  test('a host that has moved is opened anew, and its live sessions stay where they are', async () => {
    const terminal = await sessions.connect();
    const { hostId, host: opened } = manager.getSession(terminal) as ManagedSSHSession;
    const before = (await getHost(hostId)) as Host;
    const renamed = await saveHost({ ...before, name: 'renamed' });
    // A new name alone doesn't change where the host is, so the open terminal still counts as its
    // own.
    expect(manager.getMostRecentTerminalSession(renamed)?.id).toBe(terminal);

    const moved = await saveHost({ ...before, port: Number(await sessions.lab.start('sshd.b')) });
    expect(manager.getMostRecentTerminalSession(moved)).toBeNull();
    // What is found out about the system meanwhile doesn't move it.
    await sessions.until(terminal, ({ host }) => host?.logo);
    expect(manager.getSession(terminal)?.host?.port).toBe(opened?.port);
    // A lost one connects to the new place.
    await sessions.disconnect(terminal);
    expect(manager.getMostRecentTerminalSession(moved)?.id).toBe(terminal);
  });

  test('a host that starts anew leaves what had failed to the user, and knows the lost ones again', async () => {
    // The attempt is meant to fail without any question, which gives a real error to compare with
    // later.
    const host = await sessions.addHost({ port: 1 });
    const failed = await sessions.until(
      manager.openHostSession(host.id),
      ({ status }) => status === 'failed',
    );
    // Both copies need ids of their own, because the failed session itself is still in the store.
    const lost = { ...failed, id: 'lost', status: 'connected', createdAt: 7 } as const;
    manager.takeUpSessions([{ ...failed, id: 'before' }, lost].map(leftBehind));
    expect(manager.getSession('before')).toMatchObject({ status: 'failed', error: failed.error });
    // Its age tells it from others of its host.
    expect(manager.getSession('lost')).toMatchObject({ status: 'disconnected', createdAt: 7 });
  });

  test('asks for the passphrase of a key', async () => {
    const privateKey = await readFile(join(sessions.lab.folder, 'keys', 'locked'), 'utf8');
    const credential = await saveCredential({
      id: 'locked',
      name: 'locked',
      username: 'tester',
      authType: 'privateKey',
      privateKey,
    });
    const host = await sessions.addHost({ authMode: 'credential', credentialId: credential.id });
    const id = manager.openHostSession(host.id);
    await sessions.until(id, (each) => each.pendingAuthentication?.type === 'private-key-passphrase');
    await manager.submitPrivateKeyPassphrase(id, sessions.askedBy(id), 'wrong');
    expect(manager.getSession(id)?.pendingAuthentication).toMatchObject({ retry: true });
    // Unlike a user name, a passphrase is not trimmed. It replaces the wrong one in what is
    // remembered for this server.
    await manager.submitPrivateKeyPassphrase(id, sessions.askedBy(id), 'secret pass');
    expect(manager.getSession(id)?.status).toBe('connected');
  });

  test('reports a server whose key has changed, and replaces the key for all its terminals', async () => {
    const other = Number(await sessions.lab.start('sshd.b'));
    const id = await sessions.connect({ port: other });
    const second = manager.openHostSession(manager.getSession(id)?.hostId ?? '');
    await sessions.until(second, ({ status }) => status === 'connected');
    // Kept from before the loss, to show at the end that the terminal runs over another
    // connection.
    const trusted = manager.getSession(id);
    await sessions.lab.stop('sshd.b');
    await sessions.until(id, ({ status }) => status === 'disconnected');
    // The same port now answers with another key, which is what makes the known one count as
    // changed.
    await sessions.lab.start('sshd.c', { port: other });
    // Both must be waiting with their question before the key is accepted: the answer reaches only
    // sessions that ask about the same key, host, port and way at that moment.
    await Promise.all([manager.retry(id), manager.retry(second)]);
    const { pendingHostKey } = manager.getSession(id) as ManagedSSHSession;
    expect(pendingHostKey?.code).toBe('ssh_host_key_changed');
    expect(pendingHostKey?.previousFingerprintSHA256).not.toBe(pendingHostKey?.fingerprintSHA256);
    await manager.acceptHostKey(id, sessions.askedBy(id));
    expect(manager.getSession(id)?.status).toBe('connected');
    expect(trusted?.nativeSessionId).not.toBe(manager.getSession(id)?.nativeSessionId);
    // Nobody answered for this one. Accepting the key also waits for the other sessions it
    // connects, so the status can be read at once.
    expect(manager.getSession(second)?.status).toBe('connected');
  });

  test('drops an attempt that the user has given up', async () => {
    const host = await sessions.addHost({ password: 'pw-1' });
    const id = manager.openHostSession(host.id);
    // Not awaited, so that the session is destroyed while the attempt is still running.
    const connecting = manager.retry(id);
    await manager.destroy(id);
    // The abandoned attempt has to settle without an error, and must not bring the record back.
    await connecting;
    expect(manager.getSessionsSnapshot()).toEqual([]);
  });

  test('remembers a host to which a terminal was opened, with its system and logo', async () => {
    const id = await sessions.connect({ name: 'seen' });
    const { hostId } = await sessions.until(id, ({ host }) => host?.logo);
    expect(await getHost(hostId)).toMatchObject({ detectedOS: expect.stringContaining('Linux') });
    expect((await listSessionHistories())[0]).toMatchObject({ hostId, title: 'seen' });
    await sessions.connect({ name: 'files' }, { purpose: 'sftp' });
    // A session for files leaves the history alone, so the terminal's entry is still the newest.
    expect((await listSessionHistories())[0]).toMatchObject({ title: 'seen' });
  });

  test('finds the terminal to return to', async () => {
    const first = await sessions.connect();
    const elsewhere = await sessions.connect();
    const second = manager.openHostSession((manager.getSession(first) as ManagedSSHSession).hostId);
    // By last focus alone this one would win. The first is still preferred, as a shell of the same
    // host.
    manager.markFocused(elsewhere);
    expect(manager.getPreferredReturnSession(second)?.id).toBe(first);
    await sessions.disconnect(first);
    // A disconnected terminal is no candidate, so the choice falls back to one of another host.
    expect(manager.getPreferredReturnSession(second)?.id).toBe(elsewhere);
  });

  test('lets the server wait until output is drawn, and keeps the newest of it for later listeners', async () => {
    const id = await sessions.connect();
    const acknowledge = vi.spyOn(getVelmoraNativeModule(), 'acknowledgeOutput');
    const drawn: (() => void)[] = [];
    let isDrawing = false;
    let received = '';
    sessions.terminals.subscribe(id, async (text, kind) => {
      if (kind === 'new') received += text;
      // Text counts as drawn once the listener's promise resolves, so these pending promises hold
      // the output back.
      if (!isDrawing) await new Promise<void>((resolve) => drawn.push(resolve));
    });
    await manager.write(id, `stty -echo; head -c 3000000 /dev/zero | tr '\\0' x; echo; echo the end\r`);
    await vi.waitFor(() => expect(received.length).toBeGreaterThanOrEqual(outputCredit));
    // Time in which more output would arrive if the server were not made to wait.
    await new Promise((resolve) => setTimeout(resolve, 200));
    expect(received.length).toBeLessThan(outputCredit + 1000);

    // Without this, later pieces would wait for promises that nobody resolves any more.
    isDrawing = true;
    for (const resolve of drawn) resolve();
    // The leading "x" tells the real end of the output from an echo of the command, which also
    // contains "the end".
    await vi.waitFor(() => expect(received).toContain('x\r\nthe end\r\n'), 10_000);
    expect(received.length).toBeGreaterThan(3_000_000);

    const later = vi.fn();
    sessions.terminals.subscribe(id, later);
    // Of more than 3,000,000 characters, a late listener gets the last 1,048,576 in a single call,
    // marked as replayed so that it isn't taken for new output.
    expect(later.mock.calls).toEqual([[received.slice(-1_048_576), 'replayed']]);
    const acknowledged = () => acknowledge.mock.calls.reduce((sum, [, characters]) => sum + characters, 0);
    // Acknowledgements may lag behind what is drawn, but by less than 65,536 characters. They must
    // never exceed what was received, or the server could send more than the credit allows.
    await vi.waitFor(() => expect(received.length - acknowledged()).toBeLessThan(65_536));
    expect(acknowledged()).toBeLessThanOrEqual(received.length);
  });
});

/*
 * Runs real sessions against lab servers and replaces the page in the middle, to check what the
 * next page finds. Each test brings sessions, transfers or forwards into some state, calls reload,
 * and then asks the manager again by the ids it had before. One lab serves all the tests and its
 * sessions are destroyed after each, so that a reload finds only what its own test has left.
 * Servers that are stopped come back on the same port, because the saved host still points there.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { readFile, rm, truncate, writeFile } from 'node:fs/promises';
import { type AddressInfo, connect, createServer } from 'node:net';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { labWorksHere } from '#lab/lab.ts';
import { type LabSessions, startLabSessions } from '#lab/lab-sessions.ts';
import { platform } from '#platform/platform.ts';
import type { ManagedSSHSession } from './managed-session.ts';
import type { SFTPTransfer } from './sftp-transfers.ts';

describe.runIf(labWorksHere)('a page that takes over', () => {
  let sessions: LabSessions;
  const isConnected = ({ status }: ManagedSSHSession) => status === 'connected';

  /** What a terminal of the page in front would show. */
  const shows = (id: string, text: RegExp) =>
    vi.waitFor(() => expect(sessions.manager.getRecentOutput(id, 500)).toMatch(text), 10_000);

  beforeAll(async () => {
    for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
    sessions = await startLabSessions([100, 300, 1000, 1000, 1000]);
  });
  afterEach(() => sessions.destroyAll());
  afterAll(() => sessions.close());

  test('finds the same shells, with what they have shown and gone on to show', async () => {
    const id = await sessions.connect({ name: 'kept' });
    const other = await sessions.connect();
    sessions.manager.markFocused(other);
    // The shell joins be""fore to "before", so the typed command itself can't match the pattern,
    // only its output can. The variable lives in this shell alone and later proves that it is the
    // same one. The sleeping job writes its word without any page asking for it.
    await sessions.manager.write(id, 'mark=same; echo be""fore; (sleep 1; echo mean""while) &\r');
    await shows(id, /^before/m);
    const before = sessions.manager.getSession(id);

    await sessions.reload();
    // An equal nativeSessionId and connectedAt mean that the connection was taken over, not made
    // anew.
    expect(sessions.manager.getSession(id)).toMatchObject({
      status: 'connected',
      nativeSessionId: before?.nativeSessionId,
      connectedAt: before?.connectedAt,
      host: { name: 'kept' },
    });
    expect(sessions.manager.getMostRecentTerminalSession(before?.hostId ?? '')?.id).toBe(id);
    await shows(id, /^before[\s\S]*meanwhile/m);
    await sessions.manager.write(id, 'echo $mark-shell\r');
    // A new shell wouldn't know the variable and would print "-shell".
    await shows(id, /^before[\s\S]*^same-shell/m);
    // The rows that were free below the former output are no lines of it.
    expect(sessions.manager.getRecentOutput(id, 500)).toMatch(/meanwhile\necho \$mark-shell\nsame-shell/);
    // Three line breaks in a row would be two empty rows.
    expect(sessions.manager.getRecentOutput(id, 500)).not.toMatch(/\n{3}/);
  });

  test('brings a connection back that broke while no page was there, below its former output', async () => {
    const port = Number(await sessions.lab.start('sshd.b'));
    const id = await sessions.connect({ port });
    // The editor fills the screen when the connection breaks. What was printed before it must
    // still stand above the output of the next shell.
    await sessions.manager.write(id, 'echo be""fore; vi /etc/passwd\r');
    await shows(id, /root:/);
    // Not awaited yet, so that the server stops while one page gives way to the other.
    const reloading = sessions.reload();
    await sessions.lab.stop('sshd.b');
    await reloading;
    // Without this wait, the next one could be satisfied by the old connection that is still shown
    // as connected.
    await sessions.until(id, ({ status }) => status !== 'connected');
    await sessions.lab.start('sshd.b', { port });
    await sessions.until(id, isConnected);

    await sessions.lab.stop('sshd.b');
    // All attempts of this page are in vain.
    await new Promise((resolve) => setTimeout(resolve, 5000));
    // This page has given up. The next one tries again nevertheless: isLost holds for a status of
    // 'failed' if the screen was closed by a transport error.
    expect(sessions.manager.getSession(id)).toMatchObject({ status: 'failed', willReconnect: false });
    await sessions.lab.start('sshd.b', { port });
    await sessions.reload();
    await sessions.until(id, isConnected);
    await sessions.manager.write(id, 'echo af""ter\r');
    await shows(id, /^before[\s\S]*^after/m);
  });

  test('asks again what was being asked, and connects what was connecting', async () => {
    const port = Number(await sessions.lab.start('sshd.c'));
    const host = await sessions.addHost({ port });
    const id = sessions.manager.openHostSession(host.id);
    const question = await sessions.until(id, ({ pendingHostKey }) => pendingHostKey);
    await sessions.reload();
    // A session noted as connecting that has no open screen is connected once more by goOn, which
    // has to lead to the same question.
    const again = await sessions.until(id, ({ pendingHostKey }) => pendingHostKey);
    expect(again.pendingHostKey).toEqual(question.pendingHostKey);
    await sessions.manager.acceptHostKey(id);
    expect(sessions.manager.getSession(id)?.pendingAuthentication).toMatchObject({ type: 'password' });

    const saved = await sessions.addHost({ port, password: 'pw-1' });
    const connecting = sessions.manager.openHostSession(saved.id);
    // Once the host is there the connection is under way, and the reload interrupts it.
    await sessions.until(connecting, (session) => session.host);
    await sessions.reload();
    await sessions.until(connecting, isConnected);
    // The first session still lacks a password, so the reload must not have got it connected.
    expect(sessions.manager.getSession(id)?.status).not.toBe('connected');
  });

  test('follows transfers to their end, and keeps forwards open', async () => {
    const large = join(sessions.lab.folder, 'home/large');
    await writeFile(large, '');
    // Sets the length to 268,435,456 bytes without writing them, which keeps the download busy
    // across the reload.
    await truncate(large, 2 ** 28);
    const id = await sessions.connect({}, { purpose: 'sftp' });
    const local = `${platform().files.cacheDirectory}/copy`;
    const start = (from: string) => sessions.manager.startSFTPDownload(id, from, `${local}-${from}`, from).id;
    const [running, cancelled, missing] = [start('~/large'), start('~/large'), start('~/missing')];
    // Greets whoever connects and hangs up, so a single read below proves that the forward reaches
    // it.
    const target = createServer((socket) => socket.end('hello')).listen(0, '127.0.0.1');
    await once(target, 'listening');
    const { port: targetPort } = target.address() as AddressInfo;
    const config = { mode: 'local', listenPort: 0, targetHost: '127.0.0.1', targetPort } as const;
    const forward = await sessions.manager.startPortForward(id, config, 'rule');
    const transfer = (id: string) => sessions.manager.getSFTPTransfer(id);
    // The failure has to come before the reload, as the test wants to find a finished transfer
    // with its error afterwards.
    await vi.waitFor(() => expect(transfer(missing)?.status).toBe('failed'));

    await sessions.reload();
    expect(transfer(running)).toMatchObject({ status: 'running', sessionId: id, name: '~/large' });
    expect(transfer(missing)).toMatchObject({
      status: 'failed',
      error: expect.stringContaining('no such file'),
    });
    // The cancelling page isn't the one that started this transfer.
    await sessions.manager.cancelSFTPTransfer(cancelled);
    await vi.waitFor(() => expect(transfer(cancelled)?.status).toBe('cancelled'));
    await vi.waitFor(() => expect(transfer(running)?.status).toBe('completed'), 20_000);
    // Equal as a whole, including the port that was chosen when listenPort 0 was asked for.
    expect(sessions.manager.getPortForwardsSnapshot()).toEqual([forward]);
    const socket = connect(forward.listenPort, '127.0.0.1');
    expect(String(await once(socket, 'data'))).toBe('hello');
    target.close();

    await sessions.manager.stopPortForward(forward.forwardId);
    // Finished transfers stay listed until they are cleared. The second reload shows that cleared
    // ones and stopped forwards don't return.
    for (const { id } of sessions.manager.getTransfersSnapshot())
      sessions.manager.clearFinishedSFTPTransfer(id);
    await sessions.reload();
    expect(sessions.manager.getTransfersSnapshot()).toEqual([]);
    expect(sessions.manager.getPortForwardsSnapshot()).toEqual([]);
  });

  test.each(['download', 'upload'] as const)('brings a lost %s to its end', async (direction) => {
    // With random bytes, a part that is skipped, repeated or misplaced when the transfer resumes
    // shows up in the final comparison.
    const content = randomBytes(20_000_000);
    const remote = join(sessions.lab.folder, 'home/film');
    const local = fileURLToPath(`${platform().files.cacheDirectory}/film`);
    const [from, to] = direction === 'download' ? [remote, local] : [local, remote];
    // Both directions use the same two paths, so a copy left by the other run could pass for the
    // result of this one.
    await Promise.all([rm(to, { force: true }), writeFile(from, content)]);
    const port = Number(await sessions.lab.start('delay'));
    const id = await sessions.connect({ port }, { purpose: 'sftp' });
    const uri = pathToFileURL(local).href;
    const transfer =
      direction === 'download'
        ? sessions.manager.startSFTPDownload(id, '~/film', uri, 'film')
        : sessions.manager.startSFTPUpload(id, uri, '~/film', 'film', [
            { localPath: uri, remotePath: '~/next', name: 'next' },
          ]);
    const now = () => sessions.manager.getSFTPTransfer(transfer.id);

    // The transfer is interrupted twice: first with the page present, which must queue it again,
    // then with a reload right after the server has stopped.
    for (const isWatched of [true, false]) {
      await vi.waitFor(() => expect(now()).toMatchObject({ status: 'running' }), 10_000);
      await sessions.lab.stop('delay');
      if (isWatched) await vi.waitFor(() => expect(now()).toMatchObject({ status: 'queued' }), 10_000);
      else await sessions.reload();
      await sessions.lab.start('delay', { port });
    }
    await vi.waitFor(() => expect(now()).toMatchObject({ status: 'completed' }), 20_000);
    expect((await readFile(to)).equals(content)).toBe(true);
    // Only the upload was given a second file.
    if (direction === 'download') return;
    const isThere = ({ name, status }: SFTPTransfer) => name === 'next' && status === 'completed';
    // The id of the second upload was never returned here, so it is found by its name.
    await vi.waitFor(() => expect(sessions.manager.getTransfersSnapshot().some(isThere)).toBe(true), 20_000);
    expect((await readFile(join(sessions.lab.folder, 'home/next'))).equals(content)).toBe(true);
  });

  // takeOverSessions restores records from notes and ends screens that have none, so nothing may
  // be listed here.
  test('keeps nothing of a session that the user has ended', async () => {
    const id = await sessions.connect();
    await sessions.manager.destroy(id);
    await sessions.reload();
    expect(sessions.manager.getSessionsSnapshot()).toEqual([]);
  });
});

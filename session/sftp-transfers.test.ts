import { randomBytes } from 'node:crypto';
import { access, chmod, readFile, rm, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { startCuttingProxy } from '#lab/cutting-proxy.ts';
import { signalAll } from '#lab/inside-lab.ts';
import { labWorksHere } from '#lab/lab.ts';
import { type LabSessions, startLabSessions } from '#lab/lab-sessions.ts';
import { platform } from '#platform/platform.ts';
import { NativeSSHClient } from './engine-client/ssh-client.ts';
import { leftBehind } from './managed-session.ts';
import { createSessionManager } from './session-manager.ts';
import { leftTransfer, leftTransfers, type PickedUpload, type SFTPTransfer } from './sftp-transfer.ts';

const soon = { interval: 5, timeout: 10_000 };

describe.runIf(labWorksHere)('transfers with a real server', () => {
  let sessions: LabSessions;
  let manager: LabSessions['manager'];
  let home: string;
  const downloads = () => join(fileURLToPath(platform().files.cacheDirectory), '../../Velmora');

  beforeAll(async () => {
    for (const level of ['info', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
    sessions = await startLabSessions([100, 300, 1000, 1000, 1000]);
    manager = sessions.manager;
    home = join(sessions.lab.folder, 'home');
    await writeFile(join(home, 'note'), 'some text');
    await writeFile(join(home, 'large'), '');
    await truncate(join(home, 'large'), 2 ** 32);
  });
  afterEach(async () => {
    for (const { id } of list()) await manager.cancelSFTPTransfer(id);
    await vi.waitFor(() => expect(list().filter(({ status }) => status !== 'completed')).toEqual([]), soon);
    manager.tellEnds(list().map(({ id }) => id));
    await sessions.destroyAll();
    await rm(downloads(), { recursive: true, force: true });
  });
  afterAll(() => sessions.close());

  const list = () => manager.getTransfersSnapshot();
  const states = (of = manager) => of.getTransfersSnapshot().map(({ name, status }) => `${name} ${status}`);
  const shows = (...wanted: string[]) => vi.waitFor(() => expect(states()).toEqual(wanted), soon);
  const openSession = (port = sessions.port) => sessions.connect({ port }, { purpose: 'sftp' });

  async function download(sessionId: string, name: string): Promise<string> {
    const id = crypto.randomUUID();
    const localPath = `${platform().files.documentDirectory}/Downloads/.${id}.part`;
    await platform().files.writeBytes(localPath, new Uint8Array());
    manager.startSFTPDownload(sessionId, { id, remotePath: `~/${name}`, localPath, name });
    return id;
  }

  const picked = (name: string, changes: Partial<PickedUpload> = {}): PickedUpload => ({
    id: crypto.randomUUID(),
    name,
    remotePath: `~/${name}`,
    total: 4,
    ...changes,
  });

  /** As the page does. They go once all are there: a slow disk must not let the first one arrive alone. */
  async function read(names: string[], content: Uint8Array | string = 'text'): Promise<void> {
    const wanted = names.map((name) => {
      const transfer = list().find((each) => each.name === name && each.status === 'reading');
      return transfer ?? expect.fail(`${name} isn't wanted.`);
    });
    for (const { localPath } of wanted) await platform().files.writePiece(localPath, 0, Buffer.from(content));
    for (const { id, localPath } of wanted) manager.tellRead(id, localPath, content.length, content.length);
  }

  async function upload(id: string, names: string[], content?: Uint8Array | string): Promise<void> {
    manager.startSFTPUploads(
      id,
      names.map((name) => picked(name)),
    );
    await read(names, content);
  }
  const copies = () => platform().files.list(`${platform().files.cacheDirectory}/picked`);

  test('a transfer stands in the list until its user knows its end, and one that has failed until he takes it away', async () => {
    const id = await openSession();
    await download(id, 'note');
    expect(states()).toEqual(['note queued']);
    await shows('note completed');
    expect(list()).toMatchObject([{ transferred: 9, total: 9 }]);
    expect(await readFile(join(downloads(), 'note'), 'utf8')).toBe('some text');
    const missing = await download(id, 'missing');
    await shows('missing failed', 'note completed');
    expect(list()[0]?.error).toContain('does not exist');
    manager.tellEnds(list().map((each) => each.id));
    expect(list()).toMatchObject([{ name: 'missing', isTold: true }]);

    await writeFile(join(home, 'missing'), 'found');
    manager.retrySFTPTransfers(id, [{ id: missing }]);
    await shows('missing completed');
    expect(await readFile(join(downloads(), 'missing'), 'utf8')).toBe('found');
    const large = await download(id, 'large');
    await vi.waitFor(() => expect(list()[0]?.transferred).toBeGreaterThan(0), soon);
    expect(await manager.cancelSFTPTransfer(large)).toBe(true);
    await shows('missing completed');
    expect(await manager.cancelSFTPTransfer(large)).toBe(false);
    const { list: left, documentDirectory } = platform().files;
    await vi.waitFor(async () => expect(await left(`${documentDirectory}/Downloads`)).toEqual([]), soon);
  });

  test('a page that has got no answer may ask once more, also when the connection has ended since', async () => {
    const id = await openSession();
    const wanted = [picked('once')];
    manager.startSFTPUploads(id, wanted);
    await sessions.destroyAll();
    manager.startSFTPUploads(id, wanted);
    expect(states()).toEqual(['once reading']);
  });

  test('many transfers at once tell of their progress together', async () => {
    const id = await openSession();
    for (const _ of Array(8)) await download(id, 'large');
    await vi.waitFor(() => expect(list().every(({ transferred }) => transferred > 0)).toBe(true), soon);
    const changed = vi.fn();
    const unlisten = manager.subscribeTransferStore(changed);
    const began = performance.now();
    await vi.waitFor(() => expect(changed.mock.calls.length).toBeGreaterThan(3));
    unlisten();
    // Each alone tells of it ten times a second.
    expect(changed.mock.calls.length).toBeLessThan(2 + (performance.now() - began) / 50);
  });

  test('of many small files pages hear with pauses, but at once of what their user does', async () => {
    const id = await openSession();
    const names = Array.from({ length: 150 }, (_, index) => `small ${index}`);
    const [shown, kept] = [vi.fn<(list: readonly SFTPTransfer[]) => void>(), vi.fn()];
    const unlisten = [manager.subscribeShownTransfers(shown), manager.subscribeTransferStore(kept)];
    const began = performance.now();
    await upload(id, names);
    await vi.waitFor(() => expect(states()).toContain('small 20 completed'), soon);
    await manager.cancelSFTPTransfer(list().at(-1)?.id ?? '');
    expect(shown.mock.lastCall?.[0]).toHaveLength(149);
    await vi.waitFor(() => expect(list().every(({ status }) => status === 'completed')).toBe(true), soon);
    await vi.waitFor(() => expect(shown.mock.lastCall?.[0]).toBe(list()), soon);
    for (const stop of unlisten) stop();
    expect(shown.mock.calls.length).toBeLessThan(5 + (performance.now() - began) / 190);
    // The next host is to miss nothing.
    expect(kept.mock.calls.length).toBeGreaterThan(2 * 149);
  });

  test.each(['download', 'upload'] as const)('a lost %s comes to its end', async (direction) => {
    const content = randomBytes(20_000_000);
    await Promise.all(['film', 'next'].map((name) => rm(join(home, name), { force: true })));
    const way = await startCuttingProxy(sessions.port);
    const id = await openSession(way.port);
    if (direction === 'download') {
      await writeFile(join(home, 'film'), content);
      await download(id, 'film');
    } else await upload(id, ['film', 'next'], content);
    const status = () => list()[0]?.status;
    for (const _ of [1, 2]) {
      await vi.waitFor(() => expect(status()).toBe('running'), soon);
      way.cutAfter(3);
      await vi.waitFor(() => expect(status()).toBe('queued'), soon);
    }
    await vi.waitFor(() => expect(list().every((each) => each.status === 'completed')).toBe(true), 30_000);
    const arrived =
      direction === 'download'
        ? [join(downloads(), 'film')]
        : ['film', 'next'].map((name) => join(home, name));
    for (const path of arrived) expect((await readFile(path)).equals(content)).toBe(true);
    way.close();
  });

  test('one that begins while a lost connection is being made anew waits for it', async () => {
    const way = await startCuttingProxy(sessions.port);
    const id = await openSession(way.port);
    way.cutAfter(1);
    await sessions.until(id, ({ willReconnect }) => willReconnect);
    await sessions.until(id, ({ status }) => status === 'connecting');
    await download(id, 'note');
    await shows('note completed');
    way.close();
  });

  test('no transfer follows its host to another server, unless the user tries it again', async () => {
    const way = await startCuttingProxy(sessions.port);
    const id = await openSession(way.port);
    const { hostId = '' } = manager.getSession(id) ?? {};
    await upload(id, ['sent', 'behind'], randomBytes(20_000_000));
    await vi.waitFor(() => expect(states()).toEqual(['sent running', 'behind queued']), soon);
    signalAll(sessions.lab, 'sshd', 'SIGSTOP');
    await sessions.addHost({ id: hostId, password: 'pw-1' });
    way.close();
    signalAll(sessions.lab, 'sshd', 'SIGCONT');
    await shows('sent failed', 'behind failed');
    expect(list()[0]?.error).toContain('another server');
    expect(manager.getSession(id)).toMatchObject({ closeReason: 'moved' });

    void manager.retry(id, { followsHost: true });
    await sessions.until(id, ({ pendingHostKey, status }) => pendingHostKey || status === 'connected');
    await manager.acceptHostKey(id, sessions.askedBy(id));
    await sessions.until(id, ({ status }) => status === 'connected');
    expect(states()).toEqual(['sent failed', 'behind failed']);
    manager.retrySFTPTransfers(
      id,
      list().map((each) => ({ id: each.id })),
    );
    await shows('sent completed', 'behind completed');
  });

  test('what has failed ends its row, and takes those behind it along when it is tried again', async () => {
    const id = await openSession();
    await writeFile(join(home, 'b'), 'came meanwhile');
    await chmod(join(home, 'b'), 0o666);
    manager.startSFTPUploads(id, [picked('a'), picked('b', { replaces: null }), picked('c'), picked('d')]);
    await read(['a', 'b', 'c']);
    await shows('a completed', 'b failed', 'c failed', 'd reading');
    expect(await readFile(join(home, 'b'), 'utf8')).toBe('came meanwhile');
    // Also what the page reads for another try.
    await read(['d']);
    await shows('a completed', 'b failed', 'c failed', 'd failed');
    expect(await copies()).toHaveLength(3);
    const failed = list().slice(1);
    manager.retrySFTPTransfers(
      id,
      failed.map((each) => ({ id: each.id, replaces: 'any' })),
    );
    await shows('a completed', 'b completed', 'c completed', 'd completed');
    expect(await readFile(join(home, 'b'), 'utf8')).toBe('text');
    await vi.waitFor(async () => expect(await copies()).toEqual([]));

    await upload(id, ['w', 'x', 'y', 'z'], randomBytes(50_000_000));
    const begins = (name: string) => vi.waitFor(() => expect(states()[0]).toBe(`${name} running`), soon);
    await begins('w');
    // Nobody has asked to stop the others.
    await manager.cancelSFTPTransfer(list()[1]?.id ?? '');
    expect(states().slice(0, 3)).toEqual(['w running', 'y queued', 'z queued']);
    // Nor has who saw it waiting.
    await manager.cancelSFTPTransfer(list()[0]?.id ?? '');
    await begins('y');
    await manager.cancelSFTPTransfer(list()[0]?.id ?? '', true);
    await shows('a completed', 'b completed', 'c completed', 'd completed');
  });

  test.each(['reading', 'running'])(
    'who stops a file that had just arrived stops those behind it, also one that is %s, if he saw it on its way',
    async (status) => {
      const id = await openSession();
      manager.startSFTPUploads(id, [picked('small'), picked('large'), picked('behind')]);
      await read(['small']);
      if (status === 'running') await read(['large'], randomBytes(50_000_000));
      await shows('small completed', `large ${status}`, 'behind reading');
      const small = list()[0]?.id ?? '';
      expect(await manager.cancelSFTPTransfer(small)).toBe(false);
      expect(states()).toHaveLength(3);
      expect(await manager.cancelSFTPTransfer(small, true)).toBe(true);
      await shows('small completed');
    },
  );

  test('of several versions of a file the last one stands there in the end, and what was picked with the others arrives', async () => {
    const id = await openSession();
    const version = () => manager.startSFTPUploads(id, [picked('report', { replaces: 'any' })]);
    await rm(join(home, 'report'), { force: true });
    manager.startSFTPUploads(id, [picked('before'), picked('report', { replaces: null }), picked('behind')]);
    await read(['before']);
    await read(['report', 'behind'], randomBytes(50_000_000));
    await shows('before completed', 'report running', 'behind queued');
    version();
    expect(states()).toEqual(['report reading', 'before completed', 'report running', 'behind queued']);
    // Its page has gone with it: the one before is all that there is.
    manager.beginReading([]);
    expect(states()).toEqual(['report failed', 'before completed', 'report running', 'behind queued']);

    version();
    version();
    await read(['report'], 'the last one');
    // The next host would go on with this one, too.
    expect(states().slice(0, 1)).toEqual(['report queued']);
    expect(leftTransfers(list()).map(({ name }) => name)).toEqual(['behind', 'before', 'report']);
    await vi.waitFor(() => expect(list().every(({ status }) => status === 'completed')).toBe(true), soon);
    expect(states().sort()).toEqual(['before completed', 'behind completed', 'report completed']);
    expect(await readFile(join(home, 'report'), 'utf8')).toBe('the last one');
    await vi.waitFor(async () => expect(await copies()).toEqual([]));
  });

  test('a file whose page has gone is read by the next one that holds it', async () => {
    const id = await openSession();
    const uploads = ['a', 'b', 'c'].map((name) => picked(name));
    manager.startSFTPUploads(id, uploads);
    manager.releaseSFTPSessionWhenIdle(id);
    const tell = (index: number, amount: number, { id, localPath } = list()[index] as SFTPTransfer) =>
      manager.tellRead(id, localPath, amount, 4);
    tell(0, 2);
    expect(states()).toEqual(['a reading', 'b reading', 'c reading']);
    await read(['a', 'c']);
    await shows('a completed', 'b reading', 'c queued');
    manager.beginReading([]);
    await shows('a completed', 'b failed', 'c failed');
    expect(list()[1]).toMatchObject({ localPath: '', error: expect.stringContaining('window') });
    expect(tell(1, 4)).toBe(false);
    expect(manager.getSession(id)).toBeNull();
  });

  test('what a page still copies to the former place counts for nothing where a file is read anew', async () => {
    const wanted = picked('anew');
    manager.startSFTPUploads(await openSession(), [wanted]);
    const former = list()[0]?.localPath ?? '';
    manager.beginReading([wanted.id]);
    expect(manager.tellRead(wanted.id, former, 4, 4)).toBe(false);
    await read(['anew']);
    await shows('anew completed');
  });

  test('the next host goes on with what this one has left', async () => {
    const id = await openSession();
    await upload(id, ['one', 'two'], randomBytes(50_000_000));
    await shows('one running', 'two queued');
    const [session, left] = [manager.getSession(id), leftTransfers(list()).map(leftTransfer)];
    const next = createSessionManager(new NativeSSHClient(), [100, 300]);
    next.takeUpSessions(session ? [leftBehind(session)] : []);
    await next.takeUpTransfers(left);
    await manager.destroy(id);
    await shows('one failed', 'two failed');
    await vi.waitFor(() => expect(states(next)).toEqual(['one completed', 'two completed']), 20_000);
    next.tellEnds(next.getTransfersSnapshot().map((each) => each.id));
    await next.destroy(id);
  });

  test('a session that the file browser has left ends after its work', async () => {
    const id = await openSession();
    await download(id, 'note');
    manager.releaseSFTPSessionWhenIdle(id);
    expect(manager.getSession(id)).not.toBeNull();
    manager.retainSFTPSession(id);
    await shows('note completed');
    expect(manager.getSession(id)).not.toBeNull();
    manager.releaseSFTPSessionWhenIdle(id);
    expect(manager.getSession(id)).toBeNull();
  });

  test.each([
    ['is closed', false, true],
    ['ends and is closed', true, true],
    ['ends by itself', true, false],
  ])('an upload goes on when its terminal %s', async (_, ends, isClosed) => {
    const id = await sessions.connect();
    await upload(id, ['kept'], randomBytes(100_000_000));
    await shows('kept running');
    const left = join(home, 'left');
    const connection = manager.getSession(id)?.nativeSessionId;
    if (ends) {
      await manager.write(id, 'exit\r');
      await sessions.until(id, ({ status }) => status === 'disconnected');
    } else {
      await manager.write(id, 'trap "touch ~/left" EXIT; touch ~/set\r');
      await vi.waitFor(() => access(join(home, 'set')), 5000);
    }
    if (isClosed) await manager.close(id);
    if (!ends) {
      // Its shell is gone, and the file needn't begin anew, nor the user log in again.
      await vi.waitFor(() => access(left), 5000);
      expect(manager.getSession(id)).toMatchObject({ purpose: 'sftp', nativeSessionId: connection });
    }
    await vi.waitFor(() => expect(states()).toEqual(['kept completed']), 30_000);
    if (isClosed) await vi.waitFor(() => expect(manager.getSession(id)).toBeNull());
    else expect(manager.getSession(id)).toMatchObject({ purpose: 'terminal', status: 'connected' });
  });

  test('a restricted shell gives its files and no tools', async () => {
    const terminal = await sessions.connect({ restrictedShell: true });
    await expect(manager.getProcessOverview(terminal, 'cpu', 'desc')).rejects.toThrow('Restricted shell');
    const files = await sessions.connect({ restrictedShell: true }, { purpose: 'sftp' });
    expect((await manager.listSFTPDirectory(files, '~')).entries).toContainEqual(
      expect.objectContaining({ name: 'note' }),
    );
    await sessions.disconnect(files);
    await expect(manager.listSFTPDirectory(files, '~')).rejects.toThrow('session is not connected');
  });
});

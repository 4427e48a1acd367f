import { randomBytes } from 'node:crypto';
import { access, readFile, rm, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { startCuttingProxy } from '#lab/cutting-proxy.ts';
import { labWorksHere } from '#lab/lab.ts';
import { type LabSessions, startLabSessions } from '#lab/lab-sessions.ts';
import { platform } from '#platform/platform.ts';
import { SFTPTransferCancelledError } from './sftp-transfer.ts';

describe.runIf(labWorksHere)('transfers with a real server', () => {
  let sessions: LabSessions;
  let manager: LabSessions['manager'];
  let local: string;

  beforeAll(async () => {
    for (const level of ['info', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
    sessions = await startLabSessions([100, 300, 1000, 1000, 1000]);
    manager = sessions.manager;
    local = `${platform().files.cacheDirectory}/copy`;
    await writeFile(join(sessions.lab.folder, 'home/note'), 'some text');
    await writeFile(join(sessions.lab.folder, 'home/large'), '');
    await truncate(join(sessions.lab.folder, 'home/large'), 2 ** 32);
  });
  afterEach(() => sessions.destroyAll());
  afterAll(() => sessions.close());

  const openSession = () => sessions.connect({}, { purpose: 'sftp' });
  const clearTransfers = () => {
    for (const { id } of manager.getTransfersSnapshot()) manager.clearFinishedSFTPTransfer(id);
  };

  test('a transfer is followed to its end, whatever that is', async () => {
    const id = await openSession();
    const download = manager.startSFTPDownload(id, '~/note', local, 'note');
    expect(manager.getSFTPTransfer(download.id)).toMatchObject({ status: 'queued', sessionId: id });
    await download.completion;
    expect(await readFile(fileURLToPath(local), 'utf8')).toBe('some text');
    expect(manager.getTransfersSnapshot()).toMatchObject([{ status: 'completed', transferred: 9, total: 9 }]);

    const missing = manager.startSFTPDownload(id, '~/missing', local, 'missing');
    await expect(missing.completion).rejects.toThrow('no such file');
    const large = manager.startSFTPDownload(id, '~/large', local, 'large');
    await vi.waitFor(() => expect(manager.getSFTPTransfer(large.id)?.transferred).toBeGreaterThan(0));
    expect(await manager.cancelSFTPTransfer(large.id)).toBe(true);
    await expect(large.completion).rejects.toThrow(SFTPTransferCancelledError);
    expect(await manager.cancelSFTPTransfer(large.id)).toBe(false);
    const statuses = () => manager.getTransfersSnapshot().map(({ status }) => status);
    expect(statuses()).toEqual(['cancelled', 'failed', 'completed']);
    // What is on its way again no longer counts as failed.
    await writeFile(join(sessions.lab.folder, 'home/missing'), 'found');
    await manager.startSFTPDownload(id, '~/missing', local, 'missing').completion;
    expect(statuses()).toEqual(['completed', 'cancelled', 'completed']);
    clearTransfers();
    expect(statuses()).toEqual([]);
  });

  test('many transfers at once tell of their progress together', async () => {
    const id = await openSession();
    const downloads = Array.from({ length: 8 }, (_, index) =>
      manager.startSFTPDownload(id, '~/large', `${local}-${index}`, 'large'),
    );
    await vi.waitFor(() => {
      for (const each of downloads) expect(manager.getSFTPTransfer(each.id)?.transferred).toBeGreaterThan(0);
    });
    const changed = vi.fn();
    const unlisten = manager.subscribeTransferStore(changed);
    await new Promise((resolve) => setTimeout(resolve, 1000));
    unlisten();
    expect(changed.mock.calls.length).toBeGreaterThan(0);
    expect(changed.mock.calls.length).toBeLessThan(10);
    await Promise.all(downloads.map((each) => manager.cancelSFTPTransfer(each.id)));
    await Promise.allSettled(downloads.map(({ completion }) => completion));
    clearTransfers();
  });

  test.each(['download', 'upload'] as const)('a lost %s comes to its end', async (direction) => {
    const content = randomBytes(20_000_000);
    const remote = join(sessions.lab.folder, 'home/film');
    const copy = fileURLToPath(`${platform().files.cacheDirectory}/film`);
    const [from, to] = direction === 'download' ? [remote, copy] : [copy, remote];
    await Promise.all([rm(to, { force: true }), writeFile(from, content)]);
    const way = await startCuttingProxy(sessions.port);
    const id = await sessions.connect({ port: way.port }, { purpose: 'sftp' });
    const localPath = pathToFileURL(copy).href;
    const uploads = ['~/film', '~/next'].map((remotePath) => ({ localPath, remotePath, name: remotePath }));
    const end =
      direction === 'download'
        ? manager.startSFTPDownload(id, '~/film', localPath, 'film').completion
        : manager.uploadAll(id, uploads);
    const status = () => manager.getTransfersSnapshot()[0]?.status;
    for (const _ of [1, 2]) {
      await vi.waitFor(() => expect(status()).toBe('running'), { interval: 5 });
      way.cutAfter(3);
      await vi.waitFor(() => expect(status()).toBe('queued'), { interval: 5 });
    }
    const result = await end;
    expect((await readFile(to)).equals(content)).toBe(true);
    if (direction === 'upload') {
      expect(result).toMatchObject({ uploaded: 2, failure: null });
      expect((await readFile(join(sessions.lab.folder, 'home/next'))).equals(content)).toBe(true);
    }
    way.close();
    clearTransfers();
  });

  test('one that begins while a lost connection is being made anew waits for it', async () => {
    const way = await startCuttingProxy(sessions.port);
    const id = await sessions.connect({ port: way.port }, { purpose: 'sftp' });
    way.cutAfter(1);
    await sessions.until(id, ({ willReconnect }) => willReconnect);
    await sessions.until(id, ({ status }) => status === 'connecting');
    const download = manager.startSFTPDownload(id, '~/note', local, 'note');
    await download.completion;
    expect(await readFile(fileURLToPath(local), 'utf8')).toBe('some text');
    clearTransfers();
    way.close();
  });

  test('uploads whose server stays away fail, and each can be tried again', async () => {
    const way = await startCuttingProxy(sessions.port);
    const id = await sessions.connect({ port: way.port }, { purpose: 'sftp' });
    await writeFile(fileURLToPath(local), randomBytes(20_000_000));
    const uploads = ['a', 'b', 'c'].map((name) => ({ localPath: local, remotePath: `~/${name}`, name }));
    const list = () => manager.getTransfersSnapshot().map(({ name, status }) => `${name} ${status}`);
    const begin = async () => {
      const uploading = manager.uploadAll(id, uploads);
      await vi.waitFor(() => expect(list()).toEqual(['a running', 'b queued', 'c queued']), { interval: 5 });
      return { uploading, ids: manager.getTransfersSnapshot().map((each) => each.id) };
    };
    const stopped = await begin();
    await manager.cancelSFTPTransfer(stopped.ids[0] ?? '');
    expect(await stopped.uploading).toMatchObject({ uploaded: 0, failure: null });
    expect(list()).toEqual(['a cancelled', 'b cancelled', 'c cancelled']);
    clearTransfers();

    const { uploading, ids } = await begin();
    await manager.cancelSFTPTransfer(ids[1] ?? '');
    way.close();
    const failure = expect.stringContaining('connection');
    expect(await uploading).toEqual({ uploaded: 0, failure, missing: ['a', 'c'] });
    expect(list()).toEqual(['a failed', 'b cancelled', 'c failed']);
    clearTransfers();
  });

  test('files that the page still reads hold their session, and say so when the page has gone', async () => {
    const id = await openSession();
    await writeFile(fileURLToPath(local), 'read');
    const begin = () =>
      manager.uploadAll(
        id,
        ['a', 'b', 'c'].map((name) => ({
          localPath: local,
          remotePath: `~/read-${name}`,
          name,
          unread: { id: name, size: 4 },
        })),
      );
    const list = () => manager.getTransfersSnapshot().map(({ name, status }) => `${name} ${status}`);
    const uploading = begin();
    manager.releaseSFTPSessionWhenIdle(id);
    expect(manager.tellRead('a', 2)).toBe(true);
    expect(list()).toEqual(['a reading', 'b reading', 'c reading']);
    for (const name of ['a', 'c']) manager.tellRead(name, 4);
    await vi.waitFor(() => expect(list()).toEqual(['a completed', 'b reading', 'c queued']), 10_000);
    manager.retainSFTPSession(id);
    manager.leaveSFTPSessions();
    expect(await uploading).toMatchObject({ uploaded: 1, failure: expect.stringContaining('window') });
    expect(manager.tellRead('b', 4)).toBe(false);
    expect(list()).toEqual(['a completed', 'b failed', 'c failed']);
    // Only the app's own copy can be sent again as it is.
    expect(manager.getTransfersSnapshot().map(({ localPath }) => localPath)).toEqual([local, '', local]);
    // Its row still showed that it was being read.
    await manager.cancelSFTPTransfer('b');
    expect(list()).toEqual(['a completed', 'b cancelled', 'c failed']);
    clearTransfers();

    // Nobody has asked to stop the others.
    const others = begin();
    expect(await manager.cancelSFTPTransfer('a')).toBe(true);
    for (const name of ['b', 'c']) manager.tellRead(name, 4);
    expect(await others).toMatchObject({ uploaded: 2, failure: null });
    expect(list()).toEqual(['a cancelled', 'b completed', 'c completed']);
    clearTransfers();
  });

  test('a session that the file browser has left ends after its work', async () => {
    const id = await openSession();
    const release = manager.acquireSFTPWorkLease(id);
    const { completion } = manager.startSFTPDownload(id, '~/note', local, 'note');
    manager.releaseSFTPSessionWhenIdle(id);
    await completion;
    expect(manager.getSession(id)).not.toBeNull();
    manager.retainSFTPSession(id);
    release();
    expect(manager.getSession(id)).not.toBeNull();
    manager.releaseSFTPSessionWhenIdle(id);
    expect(manager.getSession(id)).toBeNull();

    // Who has left may not have heard of a failure: it waits for him.
    const failing = await openSession();
    const failed = manager.startSFTPDownload(failing, '~/nowhere', local, 'nowhere');
    manager.releaseSFTPSessionWhenIdle(failing);
    await expect(failed.completion).rejects.toThrow('no such file');
    expect(manager.getSession(failing)).not.toBeNull();
    manager.retainSFTPSession(failing);
    manager.releaseSFTPSessionWhenIdle(failing);
    expect(manager.getSession(failing)).toBeNull();
  });

  test.each([
    ['is closed', false, true],
    ['ends and is closed', true, true],
    ['ends by itself', true, false],
  ])('an upload goes on when its terminal %s', async (_, ends, isClosed) => {
    const id = await sessions.connect();
    await writeFile(fileURLToPath(local), '');
    await truncate(fileURLToPath(local), 100_000_000);
    const uploading = manager.uploadAll(id, [{ localPath: local, remotePath: '~/kept', name: 'kept' }]);
    await vi.waitFor(() => expect(manager.getTransfersSnapshot()[0]?.status).toBe('running'), {
      interval: 5,
    });
    const left = join(sessions.lab.folder, 'home/left');
    const connection = manager.getSession(id)?.nativeSessionId;
    if (ends) {
      await manager.write(id, 'exit\r');
      await sessions.until(id, ({ status }) => status === 'disconnected');
    } else {
      await manager.write(id, 'trap "touch ~/left" EXIT; touch ~/set\r');
      await vi.waitFor(() => access(join(sessions.lab.folder, 'home/set')), 5000);
    }
    if (isClosed) await manager.close(id);
    if (!ends) {
      // Its shell is gone, and the file needn't begin anew, nor the user log in again.
      await vi.waitFor(() => access(left), 5000);
      expect(manager.getSession(id)).toMatchObject({ purpose: 'sftp', nativeSessionId: connection });
    }
    expect(await uploading).toMatchObject({ uploaded: 1, failure: null });
    if (isClosed) await vi.waitFor(() => expect(manager.getSession(id)).toBeNull());
    else expect(manager.getSession(id)).toMatchObject({ purpose: 'terminal', status: 'connected' });
    clearTransfers();
  });

  test('a restricted shell gives its files and no tools', async () => {
    const terminal = await sessions.connect({ restrictedShell: true });
    await expect(manager.getProcessOverview(terminal, 'cpu', 'desc')).rejects.toThrow('Restricted shell');
    const files = await sessions.connect({ restrictedShell: true }, { purpose: 'sftp' });
    expect((await manager.listSFTPDirectory(files, '~')).entries).toContainEqual(
      expect.objectContaining({ name: 'note' }),
    );
    await sessions.disconnect(files);
    await expect(manager.listSFTPDirectory(files, '~')).rejects.toThrow('SSH session is not connected.');
  });
});

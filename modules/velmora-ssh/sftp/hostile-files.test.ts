/*
 * Checks that the SFTP code holds its limits when a server, or somebody with access to its files,
 * gives it something unexpected: folders without end, oversized answers, an impossible size, or a
 * link swapped in midway. One test talks to a scripted server over a real connection. The others
 * hand over a partial client, cast to the full type, so a method that the code newly calls must be
 * added there too.
 */
import { randomUUID } from 'node:crypto';
import { tmpdir } from 'node:os';
import { join, posix } from 'node:path';
import { expect, test } from 'vitest';
import { createLabEngine, labHost } from '#lab/lab-engine.ts';
import { startScriptedServer } from '#lab/scripted-server.ts';
import { openConnection } from '#modules/velmora-ssh/connection/connection.ts';
import { createPace } from '#modules/velmora-ssh/connection/pace.ts';
import { newContent, readContent } from './file-content.ts';
import { createNotedDrafts } from './noted-drafts.ts';
import { createPacketReader, encodePacket } from './packet.ts';
import { removePath } from './remove-path.ts';
import { replaceFile } from './replace-file.ts';
import { type DirectoryEntry, openSFTPClient, type SFTPClient } from './sftp-client.ts';
import { downloadFile } from './transfer-file.ts';

const leftovers = createNotedDrafts()('host');

test('the removal of folders in folders without end is given up', async () => {
  // The type bits say folder, so each of the 1000 entries looks like another folder to empty.
  const attributes = { mode: 0o040755 };
  const entries = Array.from({ length: 1000 }, (_, n): DirectoryEntry => ({ name: `${n}`, attributes }));
  let foldersRead = 0;
  const sftp: Partial<SFTPClient> = {
    isOpen: () => true,
    makeDirectory: async () => {},
    removeDirectory: async () => {},
    // No result from a command makes `removeByCommand` give up once its proof folder is removed
    // again, which leaves the removal to SFTP requests.
    run: async () => null,
    lstat: async () => attributes,
    realPath: async (path) => (path === '.' ? '/home' : path),
    inspectDisk: async () => null,
    async readDirectory(_, hear) {
      foldersRead++;
      hear?.(entries);
      return entries;
    },
  };
  const removing = removePath(sftp as SFTPClient, '/endless', leftovers, 20_000_000);
  await expect(removing).rejects.toThrow('folder too large');
  // Every listing has 1000 entries, so the removal must stop before it has heard of 60,000.
  expect(foldersRead).toBeLessThan(60);
});

test('what a server sends beside the content of a file is not kept', async () => {
  const server = await startScriptedServer({
    run(channel) {
      const read = createPacketReader((packet) => {
        // The client's greeting, which has no request id, is answered with protocol version 3.
        if (packet[0] === 1) return void channel.write(encodePacket(2, [3]));
        const id = packet.readUInt32BE(1);
        const isRead = packet[0] === 5;
        const content = Buffer.from(isRead ? 'ab' : 'handle');
        // An answer to a read has two bytes of content and then a field of 500,000 bytes that
        // nobody asked for. Every other request gets a handle.
        channel.write(encodePacket(isRead ? 103 : 102, [id, content, Buffer.alloc(isRead ? 500_000 : 0)]));
      });
      channel.on('data', read);
    },
  });
  const { engine, hostKey } = createLabEngine();
  const host = labHost(server.port, { knownHostPublicKey: await hostKey(server.port) });
  const signal = AbortSignal.timeout(60_000);
  const connection = await openConnection([host], { signal, log() {}, ask: null, showBanner() {} });
  const file = await (await openSFTPClient(connection, 'utf-8')).open('/file', 'read');
  // Each answer brings only two bytes, so it takes three of them to fill the six.
  const pieces = await file.read(0, 6);
  expect(String(Buffer.concat(pieces))).toBe('ababab');
  // A piece that is a mere view of its packet would keep the packet's whole memory alive, over
  // 500,000 bytes for two.
  for (const { buffer } of pieces) expect(buffer.byteLength).toBeLessThan(100_000);
  connection.close();
  await engine.close();
  server.close();
});

test('a file that this machine has no room for is refused before anything of it is there', async () => {
  const sftp: Partial<SFTPClient> = {
    stat: async () => ({ size: 2 ** 60 }),
    // A read fails with an error that has no code, so the `ENOSPC` expected below can't come from
    // fetching content.
    open: async () => ({ read: () => Promise.reject(new Error('read')), close: async () => {} }) as never,
    pace: createPace(1_000_000),
  };
  const pair = { remotePath: '/huge', localPath: join(tmpdir(), randomUUID()) };
  const watch = { signal: new AbortController().signal, report() {} };
  await expect(downloadFile(sftp as SFTPClient, pair, watch)).rejects.toMatchObject({ code: 'ENOSPC' });
});

test('a link that has just come leads to no other file', async () => {
  // What the path shows before the file is opened: a regular file of user and group 33.
  const seen = { mode: 0o100666, size: 2, uid: 33, gid: 33, modTime: 1 };
  // How the opened file differs from that, by path: one trait each, so that every comparison is
  // tested by itself.
  const others: Record<string, object> = {
    '/site/file': { uid: 1000 },
    '/site/of-group': { gid: 1000 },
    '/site/of-user': { modTime: 0 },
  };
  const written: boolean[] = [];
  // Takes the path of each folder made with mode 0o700, and false for others. A write then notes
  // in `written` whether its file lies in such a folder.
  const closed: unknown[] = [];
  let looks = 0;
  const sftp: Partial<SFTPClient> = {
    // "/moved/file" resolves to itself at the first look and to "/keys" from the second on, as if
    // a link had come in between. "/site/link" leads to "/site/keys" from the start.
    realPath: async (path) => (/moved/.test(path) && looks++ ? '/keys' : path.replace('link', 'keys')),
    stat: async () => seen,
    lstat: async () => seen,
    inspectDisk: async () => null,
    remove: async () => {},
    removeDirectory: async () => {},
    makeDirectory: async (path, attributes) => void closed.push(attributes?.mode === 0o700 && path),
    copy: null,
    // With `copy` null as well, `canCopyThere` says false.
    run: async () => null,
    isOpen: () => true,
    pace: createPace(1_000_000),
    open: async (path, mode) =>
      ({
        // A new file belongs to user 1000, not to 33 like the old one, and `setAttributes` refuses
        // to change that.
        attributes: async () => ({
          ...seen,
          ...(mode === 'create' && { uid: 1000 }),
          ...others[path],
        }),
        setAttributes: () => Promise.reject(new Error('not yours')),
        // Nobody else can put another file in a draft's place.
        write: async () => written.push(closed.includes(posix.dirname(path))),
        flush: async () => {},
        close: async () => {},
      }) as never,
  };
  const client = sftp as SFTPClient;
  const content = newContent(client, Buffer.from('new'));
  // The order matters for the count below: the three paths of `others` stand between the first two
  // and the last.
  const works = [
    readContent(client, '/site/file', seen),
    replaceFile(client, '/site/link', leftovers, content),
    ...[...Object.keys(others), '/moved/file'].map((path) =>
      replaceFile(client, path, leftovers, { ...content, isEdit: false }),
    ),
  ];
  // All six must fail with these very words, so that no other error passes for the check.
  for (const work of works) await expect(work).rejects.toThrow('Another file has taken its place.');
  // Of all but the first two and the last.
  expect(written).toEqual([true, true, true]);
});

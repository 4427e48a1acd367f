/*
 * Checks that saving, uploading and mending work through a symbolic link, and stop where the link
 * has another owner than its file. A scripted server passes packets on to OpenSSH's `sftp-server`,
 * but answers requests for a real path itself, without resolving links. Each test gets a fresh
 * folder with a file and a link to it, which `open` reaches through an engine and `found` inspects
 * directly on disk.
 */
import { spawn } from 'node:child_process';
import {
  chmodSync,
  chownSync,
  lchownSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, posix } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { labWorksHere } from '#lab/lab.ts';
import { createLabEngine } from '#lab/lab-engine.ts';
import { type ScriptedServer, startScriptedServer } from '#lab/scripted-server.ts';
import { createPacketReader, encodePacket } from './packet.ts';

/** "nobody": the program wants one that the machine knows. */
const user = 65534;
const somebody = 4242;
const askForRealPath = 16;

describe.skipIf(!labWorksHere)(
  'a linked file on a server that gives paths without looking through links',
  () => {
    let server: ScriptedServer;
    let home: string;
    let file: string;
    let link: string;

    beforeAll(async () => {
      server = await startScriptedServer({
        hasCommands: false,
        run(channel) {
          // `home` is read when a channel opens, so each connection starts in the folder of the
          // test that is running.
          const files = spawn('/usr/lib/openssh/sftp-server', [], { uid: user, gid: user, cwd: home });
          // Without a listener, a write to a program that has already ended would bring down the
          // test run.
          files.stdin.on('error', () => {});
          files.stdout.pipe(channel);
          const pass = createPacketReader((packet) => {
            const size = Buffer.alloc(4);
            size.writeUInt32BE(packet.length);
            if (packet[0] !== askForRealPath) return void files.stdin.write(Buffer.concat([size, packet]));
            // The path starts at byte 9, behind the type (1 byte), the request's number (4) and
            // the path's length (4). Resolving is done on the text alone: `.` becomes `home`, and
            // a link keeps its own name.
            const path = Buffer.from(posix.resolve(home, packet.subarray(9).toString()));
            channel.write(encodePacket(104, [packet.readUInt32BE(1), 1, path, path, 0]));
          });
          channel.on('data', pass).on('close', () => files.kill());
        },
      });
    });
    beforeEach(() => {
      home = mkdtempSync(join(tmpdir(), 'velmora-links-'));
      [file, link] = [join(home, 'available.conf'), join(home, 'enabled.conf')];
      writeFileSync(file, 'old');
      // Links rarely have the group of the file.
      chownSync(file, user, 33);
      // Set after the owner, as Linux takes the set-user-ID bit away when a file changes hands.
      chmodSync(file, 0o4750);
      symlinkSync('available.conf', link);
      // `chownSync` would follow the link and change the group of the file instead.
      for (const path of [home, link]) lchownSync(path, user, user);
    });
    afterEach(() => rmSync(home, { recursive: true, force: true }));
    afterAll(() => server?.close());

    const open = async (folder?: string) => {
      const { engine, open } = createLabEngine(folder ? { folder } : {});
      return { engine, id: await open(server.port, { notificationPurpose: 'sftp', hostId: 'host' }) };
    };
    // `readlinkSync` throws on a regular file, so this also shows that the link itself hasn't been
    // replaced.
    const found = () => [readFileSync(file, 'utf8'), statSync(file).mode & 0o7777, readlinkSync(link)];
    const whole = (content: string) => [content, 0o4750, 'available.conf'];

    test('is saved and uploaded over like any other, but not over what somebody else has changed', async () => {
      const { engine, id } = await open();
      const save = (text: string) => engine.writeSFTPFile(id, link, btoa(text));
      await engine.readSFTPFile(id, link);
      await save('edited');
      expect(found()).toEqual(whole('edited'));
      await engine.readSFTPFile(id, link);
      // The length differs too, 30 bytes against 6, so the change shows even if both writes fall
      // within the same second.
      writeFileSync(file, 'what somebody else has written');
      chmodSync(file, 0o4750);
      await expect(save('edited again')).rejects.toThrow('changed since');

      const { entries } = await engine.listSFTPDirectory(id, home);
      // The listing gives a link the size and time of the file behind it, so these can stand for
      // the version to be replaced.
      const { size = 0, modTime = 0 } = entries.find(({ isSymlink }) => isSymlink) ?? {};
      const picked = join(home, 'picked');
      writeFileSync(picked, 'uploaded');
      const upload = () =>
        engine.uploadSFTPFileWithProgress(id, 'upload', pathToFileURL(picked).href, link, { size, modTime });
      await upload();
      expect(found()).toEqual(whole('uploaded'));
      // `upload` still names the version from the listing, with 30 bytes, while the file now has
      // the 8 of `uploaded`.
      writeFileSync(picked, 'once more');
      await expect(upload()).rejects.toThrow('changed since');
      expect(found()).toEqual(whole('uploaded'));
      await engine.close();
    });

    test("is left alone where the link is somebody else's", async () => {
      lchownSync(link, somebody, somebody);
      const { engine, id } = await open();
      await engine.readSFTPFile(id, link);
      await expect(engine.writeSFTPFile(id, link, btoa('new'))).rejects.toThrow('Another file');
      expect(found()).toEqual(whole('old'));
      await engine.close();
    });

    // The real path equals the noted one here, so `requireSeen` lets both cases pass.
    // `requireSame` then compares the opened file's owner, 65534, with the link's: the same in the
    // first case, 4242 in the second, where `mend` throws before it copies anything.
    test.each([
      ['is completed', user, 'new'],
      ["is left alone where the link has become somebody else's", somebody, 'half'],
    ])('whose change was cut off %s', async (_, owner, expected) => {
      const folder = join(home, 'app');
      const drafts = join(home, '.1.velmora-draft');
      for (const each of [folder, drafts]) mkdirSync(each);
      writeFileSync(join(drafts, 'draft'), 'new');
      for (const path of [drafts, join(drafts, 'draft')]) chownSync(path, user, user);
      // Written after the draft, as a file older than its draft counts as one whose copy hadn't
      // begun.
      writeFileSync(file, 'half');
      chmodSync(file, 0o4750);
      lchownSync(link, owner, owner);
      const noted = { [join(drafts, 'draft')]: { place: link, how: 'copy' } };
      writeFileSync(join(folder, 'drafts.json'), JSON.stringify({ host: noted }));
      const { engine, id } = await open(folder);
      await engine.listSFTPDirectory(id, home);
      expect(readFileSync(file, 'utf8')).toBe(expected);
      expect(readdirSync(home)).toContain('enabled.conf');
      await engine.close();
    });
  },
);

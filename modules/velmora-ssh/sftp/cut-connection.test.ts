/*
 * Drives each kind of file change over SFTP through a proxy that cuts the connection after a
 * chosen number of messages. A first run without a cut counts the messages that the change takes,
 * then one run for each count repeats it with the cut at that point. After the cut, a second
 * connection past the proxy looks at what is left, tidies up and tries the change again. The runs
 * go at the same time over one engine and one server, so each needs folders and a host id of its
 * own.
 */
import { randomUUID } from 'node:crypto';
import {
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { startCuttingProxy } from '#lab/cutting-proxy.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine, type HostConfig } from '#lab/lab-engine.ts';

const { engine, open } = createLabEngine();
const user = 4242;
/**
 * 36,000 bytes against 3: a file that was cut short or mixes both equals neither.
 */
const [oldContent, newContent] = ['old '.repeat(9000), 'new'];

/** Changes the file "file", or what its name says, in a folder of the server and in one of this machine. */
type Change = (id: string, remote: string, local: string) => Promise<unknown>;

/**
 * The first entry alone also runs on the older server, so its place matters. The names steer the
 * checks below and are part of the folders' names.
 */
const changes: [string, Change][] = [
  ['save', (id, remote) => engine.writeSFTPFile(id, `${remote}/file`, btoa(newContent))],
  ['save for somebody else', (id, remote) => engine.writeSFTPFile(id, `${remote}/theirs`, btoa(newContent))],
  [
    'upload',
    (id, remote, local) =>
      engine.uploadSFTPFileWithProgress(id, randomUUID(), fileIn(local, 'new'), `${remote}/file`),
  ],
  [
    'download',
    (id, remote, local) =>
      engine.downloadSFTPFileWithProgress(id, randomUUID(), `${remote}/new`, fileIn(local, 'file')),
  ],
  ['delete', (id, remote) => engine.removeSFTPPath(id, `${remote}/folder`)],
];
const fileIn = (folder: string, name: string) => pathToFileURL(join(folder, name)).href;

describe.skipIf(!labWorksHere)('a connection that breaks off at any step of a', () => {
  let lab: Lab;
  const logins: Record<string, Partial<HostConfig>> = {};
  let port: string;

  beforeAll(async () => {
    lab = await openLab();
    port = await lab.start('sshd');
    logins['a whole server'] = {};
    const key = (name: string) => readFileSync(join(lab.folder, 'keys', name), 'utf8');
    // `-P` denies these two requests, so this server can neither rename over an existing file nor
    // copy by itself.
    const simple = '/usr/lib/openssh/sftp-server -P posix-rename,copy-data';
    // The backslashes stay in the text, because the whole command stands between double quotes in
    // the keys file.
    const original = String.raw`\"$SSH_ORIGINAL_COMMAND\"`;
    // A request for SFTP arrives as the command "internal-sftp" and gets the simple server. Other
    // commands run as they were asked, which the plain forced command doesn't allow.
    const older = `[ ${original} = internal-sftp ] && exec ${simple}; eval ${original}`;
    writeFileSync(
      join(lab.folder, 'home/.ssh/authorized_keys'),
      `command="${simple}" ${key('ecdsa.pub')}\ncommand="${older}" ${key('rsa.pub')}`,
    );
    // The key that a login offers decides which of the two forced commands it gets.
    for (const [name, file] of [['a simple server', 'ecdsa'] as const, ['an older server', 'rsa'] as const])
      logins[name] = { authMethod: 'privateKey', privateKey: key(file) } as Partial<HostConfig>;
  });
  afterAll(async () => {
    await engine.close();
    // Unset if the lab failed to open.
    await lab?.close();
  });

  function makeFolders(name: string) {
    const [server, local] = [join(lab.folder, 'home', name), join(lab.folder, 'local', name)];
    for (const folder of [server, local, join(server, 'folder')]) {
      mkdirSync(folder, { recursive: true });
      for (const [file, content] of Object.entries({ file: oldContent, new: newContent, theirs: oldContent }))
        writeFileSync(join(folder, file), content);
      // The files in the inner folder keep their owner. The user can still delete them, since that
      // takes write permission on the folder alone.
      chownSync(folder, user, user);
    }
    for (const file of ['file', 'new']) chownSync(join(server, file), user, user);
    // The user may write to it, but not make another file like it.
    chownSync(join(server, 'theirs'), 0, user);
    // The group may write, and the line above has made it the user's.
    chmodSync(join(server, 'theirs'), 0o664);
    return { server, local };
  }

  // Five changes on two servers and one on the third make eleven cases.
  test.each([
    ...changes.flatMap(([name, change]) => [
      [name, 'a whole server', change] as const,
      [name, 'a simple server', change] as const,
    ]),
    ...changes.slice(0, 1).map(([name, change]) => [name, 'an older server', change] as const),
  ])('%s on %s leaves the old file or the new one, and can be tried again', async (name, login, change) => {
    // Both connections of a run give the same host id, so that the second counts as a return to
    // the same host.
    const connectTo = async (to: number | string, hostId: string) =>
      open(to, { notificationPurpose: 'sftp', hostId, ...logins[login] });

    /** Gives how many messages the whole change takes. */
    async function changeCutAfter(messages: number): Promise<number> {
      const folder = `${name} ${login} ${messages}`;
      const { server, local } = makeFolders(folder);
      const proxy = await startCuttingProxy(port);
      const id = await connectTo(proxy.port, folder);
      // Gets SFTP going before the proxy is told where to cut, so that the cut falls into the
      // change itself.
      await engine.listSFTPDirectory(id, '~');
      proxy.cutAfter(messages);
      // A failure is expected here and only noted. The change may be complete on the server even
      // so, if just its answer was lost.
      const isDone = await change(id, `~/${folder}`, local).then(
        () => true,
        () => false,
      );
      const sent = proxy.sent();
      proxy.close();
      // Messages that reach the proxy together count once, so that the last cut may come too late.
      if (sent < messages) expect(isDone).toBe(true);

      const next = await connectTo(port, folder);
      // Whatever comes first tidies up.
      if (name === 'upload') {
        const other = fileIn(local, 'other');
        await engine.downloadSFTPFileWithProgress(next, randomUUID(), `~/${folder}/new`, other);
      } else await engine.listSFTPDirectory(next, '~');
      for (const path of [join(server, 'file'), join(server, 'theirs'), join(local, 'file')])
        expect([oldContent, newContent]).toContain(readFileSync(path, 'utf8'));
      // Drafts on the server, and the closed folders around them, have names that begin with a
      // dot.
      const leftovers = [server, local]
        .flatMap((each) => readdirSync(each))
        .filter((each) => /^\./.test(each));
      expect(leftovers).toEqual([]);

      // What counts as done needs no second try.
      if (!isDone && existsSync(join(server, 'folder'))) await change(next, `~/${folder}`, local);
      // Save and upload aren't listed: they change the server's "file", the fallback below.
      const changed = { download: join(local, 'file'), 'save for somebody else': join(server, 'theirs') }[
        name as string
      ];
      if (name === 'delete') expect(existsSync(join(server, 'folder'))).toBe(false);
      else expect(readFileSync(changed ?? join(server, 'file'), 'utf8')).toBe(newContent);
      await engine.disconnect(next);
      return sent;
    }

    // Any count is below infinity, so this run also demands that the undisturbed change succeeds.
    const steps = await changeCutAfter(Number.POSITIVE_INFINITY);
    // With a count of zero the next line would try no cut at all and still pass.
    expect(steps).toBeGreaterThan(1);
    // With 12 steps, the cuts come after 1, 2 and so on up to 12 messages.
    await Promise.all(Array.from({ length: steps }, (_, step) => changeCutAfter(step + 1)));
  });
});

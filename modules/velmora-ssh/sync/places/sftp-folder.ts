/*
 * Carries out file operations in one folder of an SFTP server, all over a single shared
 * connection. Most go through ask, which gets the client from connect, runs the action and turns
 * the status codes a caller expects into undefined; the callers read that as a missing file, an
 * empty list or a false. The connection opens with the first request, is reused while its channel
 * is open and is dropped by close, after which another request would log in again.
 */
import { posix } from 'node:path';
import { createFailure, namedFailure } from '#contract/failure.ts';
import type { SSHServer } from '#contract/ssh/connection.ts';
import type { ServerIdentity, SFTPSync } from '#contract/ssh/sync-config.ts';
import { asRejection, type Loss } from '#modules/velmora-ssh/connection/connect-failure.ts';
import { type Connection, openConnection } from '#modules/velmora-ssh/connection/connection.ts';
import { plainServer } from '#modules/velmora-ssh/connection/plain-server.ts';
import { explained } from '#modules/velmora-ssh/sftp/file-failure.ts';
import { StatusError } from '#modules/velmora-ssh/sftp/sftp-channel.ts';
import { type OpenFile, openSFTPClient, type SFTPClient } from '#modules/velmora-ssh/sftp/sftp-client.ts';
import type { RemoteFolder } from './folder-place.ts';
import { dataFile, largestFile, pathParts } from './place.ts';
import { findUsableFolder } from './usable-folder.ts';

const timeoutSec = 30;
const partLength = 4 * 1024 * 1024;
const noSuchFile = 2;
const refused = 3;
const failed = 4;
const exists = 11;

/** Over the engine's own SSH, on a connection kept for the next check. */
export function openSFTPFolder(settings: SFTPSync & ServerIdentity): RemoteFolder {
  let opened: { connection: Connection; sftp: SFTPClient } | null = null;
  const root = `/${pathParts(settings.dir).join('/')}`;
  const path = (name: string) => posix.join(root, name);

  async function connect(): Promise<SFTPClient> {
    if (opened?.sftp.isOpen()) return opened.sftp;
    // The channel can be shut while its connection still stands, so the old connection is closed
    // before a new login takes its place.
    opened?.connection.close();
    opened = null;
    const connection = await logIn(settings);
    let loss: Loss | null = null;
    // When the connection breaks while the channel is being opened, the reason arrives here and
    // not in the error caught below, which then gives way to it.
    connection.onLost((reason) => {
      loss = reason;
    });
    try {
      opened = { connection, sftp: await openSFTPClient(connection, 'utf-8') };
    } catch (error) {
      connection.close();
      throw loss ? createFailure((loss as Loss).message, { code: 'ECONNRESET' }) : error;
    }
    return opened.sftp;
  }

  /** Undefined for one of the answers that the caller expects. */
  async function ask<Value>(
    action: (sftp: SFTPClient) => Promise<Value>,
    ...expected: number[]
  ): Promise<Value | undefined> {
    const sftp = await connect();
    try {
      return await action(sftp);
    } catch (error) {
      // Only a status answered by the server can be expected. A lost connection is thrown even
      // where codes are listed, so it never passes for a missing file.
      if (error instanceof StatusError && expected.includes(error.status)) return undefined;
      return explained(sftp, path(dataFile), Promise.reject(error));
    }
  }

  /** False when it is refused, also because it exists or is hidden. */
  const make = async (folder: string): Promise<boolean> =>
    (await ask(
      async (sftp) => {
        await sftp.makeDirectory(folder);
        return true;
      },
      noSuchFile,
      refused,
      failed,
      exists,
    )) ?? false;

  async function makeFolders(folder: string): Promise<void> {
    const parts = pathParts(folder);
    // The upper ones exist already: whether it worked shows with the next request.
    for (let depth = 1; depth <= parts.length; depth++) await make(`/${parts.slice(0, depth).join('/')}`);
  }

  return {
    async list() {
      const entries = await ask((sftp) => sftp.readDirectory(root), noSuchFile);
      return (entries ?? []).map(({ name }) => name);
    },
    async read(name) {
      const content = await ask(
        async (sftp) => readWhole(await sftp.open(path(name), 'read'), largestFile),
        noSuchFile,
      );
      return content ?? null;
    },
    async write(name, content) {
      const write = (sftp: SFTPClient) => writeWhole(sftp, path(name), content);
      // The write resolves to true, so undefined means "no such file" here: the folders are made
      // and the write is tried once more.
      if (await ask(write, noSuchFile)) return;
      await makeFolders(posix.dirname(path(name)));
      if (!(await ask(write, noSuchFile))) throw namedFailure('sync_folder_closed');
    },
    // Stricter than make: a refusal or a missing parent throws, and false is left for the codes
    // failed and exists.
    async makeFolder(name) {
      const made = async (sftp: SFTPClient) => {
        await sftp.makeDirectory(path(name));
        return true;
      };
      return (await ask(made, failed, exists)) ?? false;
    },
    async replace(from, to) {
      return (
        (await ask(async (sftp) => {
          await sftp.replace?.(path(from), path(to));
          // False tells the caller that this server offers no replacing and that nothing was
          // moved.
          return sftp.replace !== null;
        })) ?? false
      );
    },
    rename: (from, to) => ask((sftp) => sftp.rename(path(from), path(to))),
    remove: (name) => ask((sftp) => sftp.remove(path(name))),
    removeFolder: (name) => ask((sftp) => sftp.removeDirectory(path(name))),
    async stamp(name) {
      const attributes = await ask((sftp) => sftp.stat(path(name)), noSuchFile);
      // Size and time together, such as "120 1700000000". Without a time there is no stamp, as the
      // size alone would miss a change of equal length.
      return attributes?.modTime === undefined ? null : `${attributes.size} ${attributes.modTime}`;
    },
    findFolder: () =>
      findUsableFolder(settings.dir, {
        home: async () => (await connect()).realPath('.'),
        make,
        remove: (folder) => ask((sftp) => sftp.removeDirectory(folder)),
      }),
    close() {
      opened?.connection.close();
      opened = null;
    },
  };
}

async function readWhole(file: OpenFile, largest: number): Promise<Buffer> {
  try {
    const pieces: Buffer[] = [];
    for (let size = 0; ; ) {
      const part = await file.read(size, partLength);
      const length = part.reduce((sum, piece) => sum + piece.length, 0);
      pieces.push(...part);
      size += length;
      if (size > largest) throw namedFailure('sync_file_too_large');
      // A part shorter than asked for marks the end. 9 MiB arrive as 4, 4 and 1; exactly 8 MiB
      // take a third, empty read. The limit is checked after each part, so an oversized file is
      // given up early.
      if (length < partLength) return Buffer.concat(pieces);
    }
  } finally {
    file.close().catch(() => {});
  }
}

async function writeWhole(sftp: SFTPClient, path: string, content: Buffer): Promise<true> {
  const file = await sftp.open(path, 'create').catch((refusal) =>
    // One that broke off has left its part behind. Where there is none, only the first answer tells the reason.
    sftp.open(path, 'overwrite').catch(() => {
      throw refusal;
    }),
  );
  try {
    // Empty content skips the loop but still leaves an empty file, since opening has created or
    // emptied it.
    for (let at = 0; at < content.length; at += partLength) {
      await file.write(at, content.subarray(at, at + partLength));
    }
    await file.flush();
  } finally {
    // Awaited, unlike after reading: a failure to close makes the whole write fail.
    await file.close();
  }
  return true;
}

async function logIn(settings: SFTPSync & ServerIdentity): Promise<Connection> {
  const { host, port, authType, username, password, privateKey, passphrase } = settings;
  // Just the chosen method's secret is passed on; the other stays null even if the settings still
  // hold it. An empty passphrase counts as none.
  const login =
    authType === 'password'
      ? ({ authMethod: 'password', password, privateKey: null, passphrase: null } as const)
      : ({ authMethod: 'privateKey', password: null, privateKey, passphrase: passphrase || null } as const);
  const server: SSHServer = {
    hostId: '',
    host: host.trim(),
    port: port || 22,
    username: username.trim(),
    knownHostPublicKey: settings.knownHostPublicKey,
    timeoutSec,
    sshKeepAlive: false,
    ...login,
    ...plainServer,
  };
  // Nobody is there to answer or cancel: the signal is never aborted and there is no way to ask.
  return openConnection([server], {
    signal: new AbortController().signal,
    log() {},
    ask: null,
    showBanner() {},
  }).catch((error) => {
    throw asRejection(error);
  });
}

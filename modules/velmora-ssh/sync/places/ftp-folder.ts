import { posix } from 'node:path';
import { Readable, Writable } from 'node:stream';
import { Client, FTPError } from 'basic-ftp';
import { createFailure, namedFailure } from '#contract/failure.ts';
import type { FTPSync } from '#contract/ssh/sync-config.ts';
import { collectPieces } from '#modules/velmora-ssh/collect-pieces.ts';
import type { RemoteFolder } from './folder-place.ts';
import { largestFile, pathParts } from './place.ts';
import { findUsableFolder } from './usable-folder.ts';

const silenceMs = 30_000;
/** Bytes of a list: of some ten thousand files. */
const longestList = 1024 * 1024;
const loginRefused = 530;
const unavailable = [550, 553];
const full = [452, 552];

/** One connection, kept for the next check. */
export function openFTPFolder({ host, port, username, password, dir }: FTPSync): RemoteFolder {
  let connection: Client | null = null;
  const root = `/${pathParts(dir).join('/')}`;
  const path = (name: string) => posix.join(root, name);

  async function connect(): Promise<Client> {
    if (connection && !connection.closed) return connection;
    const client = new Client(silenceMs, { maxListingBytes: longestList });
    try {
      await client.connect(host.trim(), port || 21);
      // Encrypted where the server can; nobody has seen its certificate before, so it can't be checked.
      // biome-ignore lint/correctness/useHookAtTopLevel: no hook of React's, as below.
      await client.useTLS({ rejectUnauthorized: false }).catch((error) => {
        if (!(error instanceof FTPError)) throw error;
      });
      await client.login(username, password);
      // biome-ignore lint/correctness/useHookAtTopLevel: see above.
      await client.useDefaultSettings();
    } catch (error) {
      client.close();
      throw explained(error);
    }
    connection = client;
    return client;
  }

  /** False when the server says that it can't be done with this name. */
  async function attempt(action: (client: Client) => Promise<unknown>): Promise<boolean> {
    try {
      await action(await connect());
      return true;
    } catch (error) {
      if (error instanceof FTPError && unavailable.includes(error.code)) return false;
      throw explained(error);
    }
  }

  async function must(action: (client: Client) => Promise<unknown>): Promise<void> {
    if (!(await attempt(action))) throw namedFailure('sync_folder_closed');
  }

  async function list(isRepeated = false): Promise<string[]> {
    // A list of a missing folder is empty on some servers: only going there proves that it exists.
    const parts = pathParts(dir);
    for (let depth = parts.length; depth >= 0; depth--) {
      if (!(await attempt((client) => client.cd(`/${parts.slice(0, depth).join('/')}`)))) continue;
      const names = (await (await connect()).list()).map(({ name }) => name);
      if (depth === parts.length) return names;
      if (!names.includes(parts[depth] as string)) return [];
      if (!isRepeated) return list(true); // another device may have made it just now
      break;
    }
    throw namedFailure('sync_folder_closed');
  }

  return {
    list: () => list(),
    async read(name) {
      const pieces = collectPieces(largestFile);
      const sink = new Writable({
        write: (piece, _, done) => done(pieces.add(piece) ? null : namedFailure('sync_file_too_large')),
      });
      return (await attempt((client) => client.downloadTo(sink, path(name)))) ? pieces.join() : null;
    },
    async write(name, content) {
      const upload = (client: Client) => client.uploadFrom(Readable.from([content]), path(name));
      if (!(await attempt(upload))) {
        await must((client) => client.ensureDir(posix.dirname(path(name))));
        await must(upload);
      }
      // A broken data connection looks like the end of the file.
      let size = -1;
      await must(async (client) => {
        size = await client.size(path(name));
      });
      if (size !== content.length) throw namedFailure('upload_incomplete');
    },
    makeFolder: (name) => attempt((client) => client.send(`MKD ${path(name)}`)),
    replace: (from, to) => attempt((client) => client.rename(path(from), path(to))),
    rename: (from, to) => must((client) => client.rename(path(from), path(to))),
    remove: (name) => must((client) => client.remove(path(name))),
    removeFolder: (name) => must((client) => client.send(`RMD ${path(name)}`)),
    async stamp(name) {
      let stamp: string | null = null;
      const ask = async (client: Client) => {
        stamp = `${await client.size(path(name))} ${(await client.lastMod(path(name))).getTime()}`;
      };
      return (await attempt(ask)) ? stamp : null;
    },
    findFolder: () =>
      findUsableFolder(dir, {
        home: async () => (await connect()).pwd(),
        make: (path) => attempt((client) => client.send(`MKD ${path}`)),
        remove: (path) => attempt((client) => client.send(`RMD ${path}`)),
      }),
    close: () => connection?.close(),
  };
}

/** Servers quote names and paths in their answers. */
function explained(error: unknown): unknown {
  if (!(error instanceof FTPError)) return error;
  if (error.code === loginRefused) return namedFailure('login_refused');
  if (full.includes(error.code)) return namedFailure('sync_place_full');
  return createFailure(`FTP ${error.code}`, { code: 'ftp_status', values: { reply: error.code } });
}

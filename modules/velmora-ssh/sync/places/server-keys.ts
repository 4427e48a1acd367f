import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeWhole } from '#modules/velmora-files/whole-file.ts';

/** The keys of SFTP servers that hold the synced library. */
export interface ServerKeys {
  find(host: string, port: number): Promise<string | null>;
  /** A server without a known key has shown this one. It binds nothing until it is kept. */
  see(host: string, port: number, publicKey: string): void;
  /** Makes the seen key the known one. */
  keepSeen(host: string, port: number): Promise<void>;
  remember(host: string, port: number, publicKey: string): Promise<void>;
  /** For a server that was set up anew. */
  forget(host: string, port: number): Promise<void>;
}

export function createServerKeys(folder: string): ServerKeys {
  const file = join(folder, 'sync-server-keys.json');
  const name = (host: string, port: number) => `${host.toLowerCase()}:${port}`;

  async function read(): Promise<Record<string, string>> {
    try {
      return JSON.parse(await readFile(file, 'utf8'));
    } catch (error) {
      // A damaged file must not make a changed key look like a first one.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
        throw new Error('The known server keys can not be read.');
      return {};
    }
  }

  const seen = new Map<string, string>();
  const write = (keys: Record<string, string>) => writeWhole(file, JSON.stringify(keys), 0o600);

  return {
    find: async (host, port) => (await read())[name(host, port)] ?? null,
    see: (host, port, publicKey) => void seen.set(name(host, port), publicKey),
    async keepSeen(host, port) {
      const publicKey = seen.get(name(host, port));
      if (!publicKey) return;
      const keys = await read();
      if (!keys[name(host, port)]) await write({ ...keys, [name(host, port)]: publicKey });
      seen.delete(name(host, port));
    },
    async remember(host, port, publicKey) {
      seen.delete(name(host, port));
      await write({ ...(await read()), [name(host, port)]: publicKey });
    },
    async forget(host, port) {
      seen.delete(name(host, port));
      const { [name(host, port)]: forgotten, ...others } = await read();
      if (forgotten) await write(others);
    },
  };
}

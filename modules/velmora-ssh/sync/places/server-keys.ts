import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeWhole } from '#modules/velmora-files/whole-file.ts';

/** The keys of SFTP servers that hold the synced library. */
export interface ServerKeys {
  find(host: string, port: number): Promise<string | null>;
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

  const write = (keys: Record<string, string>) => writeWhole(file, JSON.stringify(keys), 0o600);

  return {
    find: async (host, port) => (await read())[name(host, port)] ?? null,
    remember: async (host, port, publicKey) => write({ ...(await read()), [name(host, port)]: publicKey }),
    async forget(host, port) {
      const { [name(host, port)]: forgotten, ...others } = await read();
      if (forgotten) await write(others);
    },
  };
}

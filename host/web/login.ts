import { createHmac, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import type { SealedText, Sealing } from '#contract/platform/database.ts';
import { readJSONFile, writeJSONFile } from '#host/files/json-file.ts';
import type { OwnAddress } from './own-address.ts';

/**
 * What browsers that were let in hold. Each address has a key of its own, so that another program which took our port
 * can't pass a login on to us, now that we answer at another one.
 */
export interface Login {
  /** Rejects while the stored login can't be read: the system's keyring is locked. */
  keyAt(address: OwnAddress): Promise<Buffer>;
  /** The key for a browser with a one-time code, which gets in at any rate. */
  letIn(address: OwnAddress): Promise<Buffer>;
}

/** Outlives the host. Deleting its file shuts every browser out. */
export function openLogin(dataFolder: string, sealing: Sealing, port: () => number): Login {
  const file = join(dataFolder, 'login.json');
  let opening: Promise<Buffer> | null = null;

  const open = (): Promise<Buffer> => {
    opening ??= read().catch((error) => {
      opening = null;
      throw error;
    });
    return opening;
  };

  async function read(): Promise<Buffer> {
    const stored = await readJSONFile<{ sealed?: SealedText }>(file);
    return stored?.sealed ? Buffer.from(await sealing.open(stored.sealed), 'base64') : renew();
  }

  async function renew(): Promise<Buffer> {
    const secret = randomBytes(32);
    try {
      await writeJSONFile(file, { sealed: await sealing.seal(secret.toString('base64')) });
    } catch (error) {
      console.error(
        'Browsers have to be let in again after the next start: their login could not be kept.',
        error,
      );
    }
    return secret;
  }

  const keyFrom = (secret: Buffer, { host }: OwnAddress): Buffer =>
    createHmac('sha256', secret).update(`${host} ${port()}`).digest();

  return {
    keyAt: async (address) => keyFrom(await open(), address),
    async letIn(address) {
      const secret = await open().catch(renew);
      opening = Promise.resolve(secret);
      return keyFrom(secret, address);
    },
  };
}

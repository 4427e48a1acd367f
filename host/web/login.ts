import { createHmac, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import type { SealedText, Sealing } from '#contract/platform/database.ts';
import { isSecretLost } from '#core/database/unreadable-secret.ts';
import { readJSONFile, writeJSONFile } from '#host/files/json-file.ts';
import type { OwnAddress } from './own-address.ts';

/** What a browser that was let in shares with us. */
export interface BrowserLogin {
  /** Kept by the browser, where any script of this address can use it. */
  key: Buffer;
  /** Stands in our pages only. */
  pageSecret: string;
}

/**
 * Each address has logins of its own, so that another program which took our port can't pass one on to us, now that we
 * answer at another one.
 */
export interface Login {
  /** Rejects while the stored login can't be read: the system's keyring is locked. */
  of(browser: string, address: OwnAddress): Promise<BrowserLogin>;
  /** For a browser with a one-time code, which gets in at any rate. */
  letIn(browser: string, address: OwnAddress): Promise<BrowserLogin>;
}

/** Outlives the host. Deleting its file shuts every browser out. */
export function openLogin(dataFolder: string, sealing: Sealing, port: () => number | Promise<number>): Login {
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
    if (!stored?.sealed) return renew();
    try {
      return Buffer.from(await sealing.open(stored.sealed), 'base64');
    } catch (error) {
      if (!isSecretLost(error)) throw error;
      return renew();
    }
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

  async function derive(secret: Buffer, browser: string, { host }: OwnAddress): Promise<BrowserLogin> {
    // Browsers of older versions have no name.
    const place = [host, await port(), ...(browser ? [browser] : [])].join(' ');
    return {
      key: createHmac('sha256', secret).update(place).digest(),
      pageSecret: createHmac('sha256', secret).update(`page ${place}`).digest('hex'),
    };
  }

  return {
    of: async (browser, address) => derive(await open(), browser, address),
    async letIn(browser, address) {
      const secret = await open().catch(renew);
      opening = Promise.resolve(secret);
      return derive(secret, browser, address);
    },
  };
}

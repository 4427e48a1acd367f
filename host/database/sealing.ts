import { createCipheriv, createDecipheriv, type KeyObject, randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isSealed, type SealedText, type Sealing } from '#contract/platform/database.ts';
import { createDeviceKey, secretUnreadable } from './device-key.ts';

const cipherName = 'aes-256-gcm';
const mark = 'sealed:v1:';
const nonceLength = 12;
const tagLength = 16;

/** What a text is bound to must be named again to open it, so that no sealed text can stand in for another one. */
function sealText(key: KeyObject, secret: string, boundTo: string): SealedText {
  const nonce = randomBytes(nonceLength);
  const cipher = createCipheriv(cipherName, key, nonce).setAAD(Buffer.from(boundTo));
  const parts = [nonce, cipher.update(secret, 'utf8'), cipher.final(), cipher.getAuthTag()];
  return `${mark}${Buffer.concat(parts).toString('base64')}`;
}

function openText(key: KeyObject | null, sealed: string, boundTo: string): string {
  try {
    if (!key) throw new Error('No key is in reach.');
    if (!isSealed(sealed)) throw new Error('The text is not sealed.');
    const bytes = Buffer.from(sealed.slice(mark.length), 'base64');
    const decipher = createDecipheriv(cipherName, key, bytes.subarray(0, nonceLength), {
      authTagLength: tagLength,
    })
      .setAAD(Buffer.from(boundTo))
      .setAuthTag(bytes.subarray(-tagLength));
    const secret = decipher.update(bytes.subarray(nonceLength, -tagLength));
    return Buffer.concat([secret, decipher.final()]).toString('utf8');
  } catch (error) {
    throw secretUnreadable(error);
  }
}

export interface Sealer {
  seal(secret: string, boundTo: string): Promise<SealedText>;
  /** Opens texts that are bound to what `boundTo` tells of their place. */
  openAll(texts: { sealed: string; boundTo: string }[]): Promise<string[]>;
}

/**
 * What is saved while the device key is out of reach gets a second one. The first is never replaced: a keyring that is
 * locked today gives everything back tomorrow.
 */
export function createSealer(dataFolder: string): Sealer {
  const deviceKey = createDeviceKey(join(dataFolder, 'device-key.json'));
  const spareFile = join(dataFolder, 'spare-key.json');
  const spareKey = createDeviceKey(spareFile);
  return {
    seal: async (secret, boundTo) => sealText(await deviceKey().catch(spareKey), secret, boundTo),
    async openAll(texts) {
      if (texts.length === 0) return [];
      const key = await deviceKey().catch((error) => {
        if (!existsSync(spareFile)) throw error;
        return null;
      });
      const spare = existsSync(spareFile) ? await spareKey().catch(() => null) : null;
      return texts.map(({ sealed, boundTo }) => {
        if (!key || !spare) return openText(key ?? spare, sealed, boundTo);
        try {
          return openText(key, sealed, boundTo);
        } catch {
          return openText(spare, sealed, boundTo);
        }
      });
    },
  };
}

/** These texts move with the record they stand in, so they are bound to nothing. */
export const createSealing = ({ seal, openAll }: Sealer): Sealing => ({
  seal: (secret) => seal(secret, ''),
  open: async (sealed) => (await openAll([{ sealed, boundTo: '' }]))[0] as string,
});

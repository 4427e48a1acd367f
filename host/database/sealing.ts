import { createCipheriv, createDecipheriv, type KeyObject, randomBytes } from 'node:crypto';
import { isSealed, type SealedText, type Sealing } from '#contract/platform/database.ts';
import { secretUnreadable } from './device-key.ts';

const cipherName = 'aes-256-gcm';
const mark = 'sealed:v1:';
const nonceLength = 12;
const tagLength = 16;

/** What a text is bound to must be named again to open it, so that no sealed text can stand in for another one. */
export function sealText(key: KeyObject, secret: string, boundTo: string): SealedText {
  const nonce = randomBytes(nonceLength);
  const cipher = createCipheriv(cipherName, key, nonce).setAAD(Buffer.from(boundTo));
  const parts = [nonce, cipher.update(secret, 'utf8'), cipher.final(), cipher.getAuthTag()];
  return `${mark}${Buffer.concat(parts).toString('base64')}`;
}

export function openText(key: KeyObject, sealed: string, boundTo: string): string {
  try {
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

/** These texts move with the record they stand in, so they are bound to nothing. */
export function createSealing(deviceKey: () => Promise<KeyObject>): Sealing {
  return {
    seal: async (secret) => sealText(await deviceKey(), secret, ''),
    open: async (sealed) => openText(await deviceKey(), sealed, ''),
  };
}

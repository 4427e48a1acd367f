import { createCipheriv, createDecipheriv, type KeyObject, randomBytes } from 'node:crypto';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Failure } from '#contract/failure.ts';
import { isSealed, type SealedText, type Sealing } from '#contract/platform/database.ts';
import { isSecretLost } from '#core/database/unreadable-secret.ts';
import { createDeviceKey, liesInClear, secretLost } from './device-key.ts';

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

/** Null: another key has sealed it, or it is damaged. */
function openText(key: KeyObject, sealed: string, boundTo: string): string | null {
  if (!isSealed(sealed)) return null;
  const bytes = Buffer.from(sealed.slice(mark.length), 'base64');
  try {
    const decipher = createDecipheriv(cipherName, key, bytes.subarray(0, nonceLength), {
      authTagLength: tagLength,
    })
      .setAAD(Buffer.from(boundTo))
      .setAuthTag(bytes.subarray(-tagLength));
    const secret = decipher.update(bytes.subarray(nonceLength, -tagLength));
    return Buffer.concat([secret, decipher.final()]).toString('utf8');
  } catch {
    return null;
  }
}

export interface Sealer {
  seal(secret: string, boundTo: string): Promise<SealedText>;
  /** Opens texts that are bound to what `boundTo` tells of their place. One that can't be read is a failure. */
  openEach(texts: { sealed: string; boundTo: string }[]): Promise<(string | Failure)[]>;
  /** Whether the system's keyring has all keys. */
  isGuarded(): Promise<boolean>;
  /** For when the user has given up what they have sealed. */
  forgetLostKeys(): Promise<void>;
}

/**
 * What is saved while the device key is out of reach gets a second one. Only the user gives up the first: a keyring that is
 * locked today gives everything back tomorrow.
 */
export function createSealer(dataFolder: string): Sealer {
  const createKey = (name: string) => {
    const file = join(dataFolder, name);
    return { file, load: createDeviceKey(file) };
  };
  const deviceKey = createKey('device-key.json');
  const spareKey = createKey('spare-key.json');
  return {
    seal: async (secret, boundTo) => sealText(await deviceKey.load().catch(spareKey.load), secret, boundTo),
    async openEach(texts) {
      if (texts.length === 0) return [];
      const keys = existsSync(spareKey.file) ? [deviceKey, spareKey] : [deviceKey];
      const loaded = await Promise.allSettled(keys.map(({ load }) => load()));
      const found = loaded.filter((each) => each.status === 'fulfilled').map(({ value }) => value);
      const failures = loaded.filter((each) => each.status === 'rejected').map(({ reason }) => reason);
      const failure = failures.find((each) => !isSecretLost(each)) ?? failures[0] ?? secretLost();
      return texts.map(({ sealed, boundTo }) => {
        for (const key of found) {
          const text = openText(key, sealed, boundTo);
          if (text !== null) return text;
        }
        return failure;
      });
    },
    async isGuarded() {
      await deviceKey.load().catch(() => {});
      return !liesInClear(deviceKey.file) && !liesInClear(spareKey.file);
    },
    async forgetLostKeys() {
      for (const { file, load } of [deviceKey, spareKey]) {
        if (existsSync(file)) await load().catch((error) => isSecretLost(error) && rmSync(file));
      }
    },
  };
}

/** These texts move with the record they stand in, so they are bound to nothing. */
export const createSealing = ({ seal, openEach }: Sealer): Sealing => ({
  seal: (secret) => seal(secret, ''),
  async open(sealed) {
    const [text] = await openEach([{ sealed, boundTo: '' }]);
    return requireText(text);
  },
});

export function requireText(text: string | Failure | undefined): string {
  if (typeof text !== 'string') throw text;
  return text;
}

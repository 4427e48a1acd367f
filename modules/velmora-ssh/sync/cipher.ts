import {
  type Argon2Parameters,
  argon2,
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  hkdfSync,
  randomBytes,
  timingSafeEqual,
} from 'node:crypto';
import { setImmediate as letOthersWork } from 'node:timers/promises';
import { promisify } from 'node:util';
import { deflate, inflate, type ZlibOptions } from 'node:zlib';
import { failureWords, namedFailure } from '#contract/failure.ts';

export interface SyncCipher {
  encrypt(password: string, text: string): Promise<string>;
  /** A wrong password and damage are told apart, even where a single character has changed. */
  decrypt(password: string, encrypted: string): Promise<string>;
  /** The same on all devices that have read each other's data; tells nothing about the password or the digest. */
  nameObject(password: string, digest: string): Promise<string>;
  forgetKeys(): void;
}

/**
 * The text is "velmora1:" and base64 of
 *
 *     cost      6 bytes    of argon2id: memory in KiB (4), passes, lanes
 *     salt     16
 *     check    16          made from the key: tells a wrong password from damage
 *     nonce    12
 *     digest    8          of all before it, so that damage up here is not taken for a wrong password
 *     content              deflated, then AES-256-GCM with all before it as additional data, and its tag
 */
const prefix = 'velmora1:';
const originLength = 22;
const headLength = 58;
const digestLength = 8;
const tagLength = 16;
const cost = { memory: 65536, passes: 3, parallelism: 1 };
/** Whoever can write to the cloud chooses what the next reader pays. */
const highestCost = { memory: 262144, passes: 10, parallelism: 4 };
const mostKeys = 8;
const longestText = 256 * 1024 * 1024;

interface Keys {
  check: Buffer;
  content: Buffer;
  names: Buffer;
}

const unpack = promisify<Buffer, ZlibOptions, Buffer>(inflate);
const derive = promisify<'argon2id', Argon2Parameters, Buffer>(argon2);

export function createSyncCipher(): SyncCipher {
  const secret = randomBytes(32);
  /** By password, cost and salt: deriving them is slow on purpose. */
  const cache = new Map<string, Promise<Keys>>();
  /** Cost and salt that a password was last used with: all devices come to use the same, and pay for one key. */
  const latest = new Map<string, Buffer>();
  const idOf = (password: string) => createHmac('sha256', secret).update(password).digest('base64');

  function findKeys(password: string, origin: Buffer): Promise<Keys> {
    const id = idOf(password) + origin.toString('base64');
    const known = cache.get(id);
    if (known) return known;
    const keys = makeKeys(password, origin);
    cache.set(id, keys);
    keys.catch(() => cache.delete(id));
    for (const oldest of cache.keys()) if (cache.size > mostKeys) cache.delete(oldest);
    return keys;
  }

  async function findLatest(password: string): Promise<{ origin: Buffer; keys: Keys }> {
    const id = idOf(password);
    const origin = latest.get(id) ?? Buffer.concat([packCost(cost), randomBytes(16)]);
    latest.set(id, origin);
    return { origin, keys: await findKeys(password, origin) };
  }

  return {
    async encrypt(password, text) {
      const { origin, keys } = await findLatest(password);
      // A large library has just been written down, which took its time too.
      await letOthersWork();
      const nonce = randomBytes(12);
      const start = Buffer.concat([origin, keys.check, nonce]);
      const head = Buffer.concat([start, digest(start)]);
      const cipher = createCipheriv('aes-256-gcm', keys.content, nonce).setAAD(head);
      const content = cipher.update(await promisify<Buffer, Buffer>(deflate)(Buffer.from(text)));
      return prefix + Buffer.concat([head, content, cipher.final(), cipher.getAuthTag()]).toString('base64');
    },

    async decrypt(password, encrypted) {
      if (/^velmora\d+:/.test(encrypted) && !encrypted.startsWith(prefix)) {
        throw namedFailure('newer_version');
      }
      const packed = encrypted.slice(prefix.length);
      const all = Buffer.from(packed, 'base64');
      const [head, rest] = [all.subarray(0, headLength), all.subarray(headLength)];
      const isWhole =
        rest.length >= tagLength &&
        encrypted.startsWith(prefix) &&
        isExactly(packed, all) &&
        digest(head.subarray(0, -digestLength)).equals(head.subarray(-digestLength));
      if (!isWhole) throw damaged();

      const origin = Buffer.from(head.subarray(0, originLength));
      const keys = await findKeys(password, origin);
      if (!timingSafeEqual(keys.check, head.subarray(originLength, 38))) {
        throw new Error(failureWords.syncPasswordWrong);
      }
      latest.set(idOf(password), origin);
      try {
        const decipher = createDecipheriv('aes-256-gcm', keys.content, head.subarray(38, 50));
        decipher.setAAD(head).setAuthTag(rest.subarray(-tagLength));
        const content = decipher.update(rest.subarray(0, -tagLength));
        decipher.final();
        return (await unpack(content, { maxOutputLength: longestText })).toString();
      } catch {
        throw damaged();
      }
    },

    async nameObject(password, objectDigest) {
      const { keys } = await findLatest(password);
      return createHmac('sha256', keys.names).update(objectDigest).digest('hex').slice(0, 40);
    },

    forgetKeys() {
      cache.clear();
      latest.clear();
    },
  };
}

async function makeKeys(password: string, origin: Buffer): Promise<Keys> {
  const [memory, passes = 0, parallelism = 0] = [origin.readUInt32LE(0), origin[4], origin[5]];
  const isSane =
    memory >= 8 * parallelism &&
    memory <= highestCost.memory &&
    passes >= 1 &&
    passes <= highestCost.passes &&
    parallelism >= 1 &&
    parallelism <= highestCost.parallelism;
  if (!isSane) throw damaged();
  const salt = origin.subarray(6);
  // Keyboards differ in how they put accents together.
  const message = Buffer.from(password.normalize('NFC'));
  const key = await derive('argon2id', { message, nonce: salt, memory, passes, parallelism, tagLength: 32 });
  const part = (purpose: string, length: number) =>
    Buffer.from(hkdfSync('sha256', key, salt, purpose, length));
  return {
    check: part('velmora sync check', 16),
    content: part('velmora sync content', 32),
    names: part('velmora sync names', 32),
  };
}

function packCost({ memory, passes, parallelism }: typeof cost): Buffer {
  const bytes = Buffer.from([0, 0, 0, 0, passes, parallelism]);
  bytes.writeUInt32LE(memory);
  return bytes;
}

/** Node passes over what is no base64. In small pieces, because new memory for a long text costs more than the work. */
function isExactly(base64: string, bytes: Buffer): boolean {
  const size = 48_000;
  for (let at = 0; at < bytes.length; at += size) {
    const text = bytes.toString('base64', at, at + size);
    if (!base64.startsWith(text, (at / 3) * 4)) return false;
  }
  return base64.length === Math.ceil(bytes.length / 3) * 4;
}

const digest = (bytes: Buffer): Buffer =>
  createHash('sha256').update(bytes).digest().subarray(0, digestLength);

const damaged = (): Error => new Error(failureWords.syncDataDamaged);

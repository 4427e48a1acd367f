import { createPrivateKey, type KeyObject, randomBytes, sign } from 'node:crypto';
import ssh2 from 'ssh2';
import { KeyFailure } from './key-failure.ts';
import { privateKeyBlock } from './private-key-block.ts';

/**
 * Reads a private key (OpenSSH, PEM, PKCS#8, RSA also in PuTTY's format 2) and writes it without passphrase, as ssh2 takes it.
 * That can take any time: see `unlockPrivateKey` for the way that blocks nobody.
 */
export function readPrivateKey(text: string, passphrase: string | null): string {
  const pem = privateKeyBlock(text);
  const isPKCS8 = /^-----BEGIN (ENCRYPTED )?PRIVATE KEY-----/.test(pem);
  return plainForm(isPKCS8 ? readPKCS8(pem, passphrase) : readOther(pem, passphrase));
}

function readPKCS8(pem: string, passphrase: string | null): KeyObject {
  const encrypted = pem.startsWith('-----BEGIN ENCRYPTED');
  if (encrypted && !passphrase) throw new KeyFailure('keyPassphraseRequired');
  try {
    return createPrivateKey(encrypted ? { key: pem, passphrase: passphrase as string } : pem);
  } catch (error) {
    const { code = '', message } = error as NodeJS.ErrnoException;
    // One wrong passphrase in some hundred seems to fit, and opens nonsense.
    if (encrypted && /DECRYPT|PASSPHRASE|ASN1|DECODER/.test(code + message))
      throw new KeyFailure('keyPassphraseWrong');
    throw new KeyFailure('keyUnreadable');
  }
}

function readOther(pem: string, passphrase: string | null): KeyObject {
  const key = ssh2.utils.parseKey(pem, passphrase || undefined);
  if (key instanceof Error) throw explain(key.message, pem);
  if (!key.isPrivateKey()) throw new KeyFailure('key_is_public');
  return createPrivateKey(key.getPrivatePEM());
}

function explain(message: string, pem: string): KeyFailure {
  if (/no passphrase given/.test(message)) return new KeyFailure('keyPassphraseRequired');
  // ssh2 can't read the cipher that `ssh-keygen -Z` rarely writes.
  if (/initialization vector/i.test(message)) {
    return new KeyFailure('key_encryption_unknown');
  }
  if (/bad passphrase|bad decrypt|wrong final block|unable to authenticate/i.test(message)) {
    return new KeyFailure('keyPassphraseWrong');
  }
  if (/^Unsupported (OpenSSH private key type|cipher|kdf|private key EC)|^Cipher/.test(message)) {
    return new KeyFailure('keyUnsupported');
  }
  if (/^PuTTY-User-Key-File-(?!2: ssh-rsa)/.test(pem)) {
    return new KeyFailure('key_of_putty');
  }
  return new KeyFailure('keyUnreadable');
}

function plainForm(key: KeyObject): string {
  switch (key.asymmetricKeyType) {
    case 'rsa':
      requireQuickSignature(key);
      return key.export({ type: 'pkcs1', format: 'pem' }) as string;
    case 'ec':
      return key.export({ type: 'sec1', format: 'pem' }) as string;
    case 'ed25519':
      return openSSHForm(key);
    default:
      throw new KeyFailure('keyUnsupported', key.asymmetricKeyType);
  }
}

/** In milliseconds of work. The longest that OpenSSH takes needs a quarter of a second. */
const longestSignature = 600;

/** Each login signs while all sessions wait. Numbers that are too long, or don't fit together, need seconds or hours. */
function requireQuickSignature(key: KeyObject): void {
  const before = process.threadCpuUsage();
  sign('sha256', Buffer.alloc(32), key);
  if (process.threadCpuUsage(before).user > longestSignature * 1000) throw new KeyFailure('key_too_long');
}

/** Ed25519 has no older PEM form, so this builds OpenSSH's own (PROTOCOL.key in its sources). */
function openSSHForm(key: KeyObject): string {
  const { x = '', d = '' } = key.export({ format: 'jwk' });
  const publicPart = Buffer.from(x, 'base64url');
  const publicKey = Buffer.concat([field('ssh-ed25519'), field(publicPart)]);
  const check = randomBytes(4);
  const secret = Buffer.concat([
    check,
    check,
    publicKey,
    field(Buffer.concat([Buffer.from(d, 'base64url'), publicPart])),
    field(''), // comment
  ]);
  const padding = Buffer.from([1, 2, 3, 4, 5, 6, 7]).subarray(0, (8 - (secret.length % 8)) % 8);
  const file = Buffer.concat([
    Buffer.from('openssh-key-v1\0'),
    field('none'), // cipher
    field('none'), // passphrase hashing
    field(''), // its options
    uint32(1), // number of keys
    field(publicKey),
    field(Buffer.concat([secret, padding])),
  ]);
  const lines = file.toString('base64').match(/.{1,70}/g) ?? [];
  return ['-----BEGIN OPENSSH PRIVATE KEY-----', ...lines, '-----END OPENSSH PRIVATE KEY-----', ''].join(
    '\n',
  );
}

const field = (value: string | Buffer) =>
  Buffer.concat([uint32(Buffer.byteLength(value)), Buffer.from(value)]);

function uint32(number: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(number);
  return bytes;
}

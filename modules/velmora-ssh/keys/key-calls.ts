import { generateKeyPair, type KeyObject } from 'node:crypto';
import ssh2 from 'ssh2';
import type { GeneratedKeyType, KeyCalls, SSHKeyType } from '#contract/ssh/keys.ts';
import { KeyFailure } from '#modules/velmora-ssh/connection/key-failure.ts';
import { privateKeyBlock } from '#modules/velmora-ssh/connection/private-key-block.ts';
import { readPrivateKey } from '#modules/velmora-ssh/connection/read-private-key.ts';
import { unlockPrivateKey } from '#modules/velmora-ssh/connection/unlock-private-key.ts';
import { createLimit } from '#modules/velmora-ssh/limit.ts';
import { firstField, readLockedPublicKey } from './locked-public-key.ts';

export function createKeyCalls(): KeyCalls {
  /** The key form asks at every letter, and each passphrase needs a thread for a while. */
  const inTurn = createLimit(1);
  const unlock = async (text: string, passphrase: string): Promise<Buffer> =>
    publicKeyOf(await inTurn(() => unlockPrivateKey(text, passphrase || null)));

  return {
    async generateManagedSSHKey(type) {
      const key = await generateKey(type);
      const privateKey = readPrivateKey(key.export({ type: 'pkcs8', format: 'pem' }) as string, null);
      return { privateKey, publicKey: authorizedLine(publicKeyOf(privateKey)) };
    },
    async deriveAuthorizedPublicKey(text, passphrase) {
      // Whoever has typed a passphrase wants to know whether it fits.
      const open = passphrase ? null : readLockedPublicKey(privateKeyBlock(text));
      return authorizedLine(open ?? (await unlock(text, passphrase)));
    },
    async privateKeyTypeForSave(text, passphrase) {
      try {
        return keyType(await unlock(text, passphrase));
      } catch (error) {
        // Without a passphrase the user will be asked for it at each connection.
        if (passphrase || (error as KeyFailure).problem !== 'keyPassphraseRequired') throw error;
        return lockedKeyType(text);
      }
    },
  };
}

/** Node does this in a thread of its own. */
function generateKey(type: GeneratedKeyType): Promise<KeyObject> {
  const { promise, resolve, reject } = Promise.withResolvers<KeyObject>();
  const done = (error: Error | null, _publicKey: KeyObject, privateKey: KeyObject) =>
    error ? reject(error) : resolve(privateKey);
  switch (type) {
    case 'ed25519':
      generateKeyPair('ed25519', undefined, done);
      break;
    case 'ecdsa-256':
    case 'ecdsa-384':
      generateKeyPair('ec', { namedCurve: type.replace('ecdsa', 'P') }, done);
      break;
    case 'rsa-2048':
    case 'rsa-4096':
      generateKeyPair('rsa', { modulusLength: Number(type.slice(4)) }, done);
      break;
    default:
      throw new KeyFailure('keyUnsupported', type);
  }
  return promise;
}

function publicKeyOf(privateKey: string): Buffer {
  const key = ssh2.utils.parseKey(privateKey);
  if (key instanceof Error) throw new KeyFailure('keyUnreadable');
  return key.getPublicSSH();
}

const authorizedLine = (publicKey: Buffer): string =>
  `${firstField(publicKey)} ${publicKey.toString('base64')}`;

function keyType(publicKey: Buffer): SSHKeyType {
  const algorithm = firstField(publicKey).toString();
  if (algorithm === 'ssh-ed25519') return 'ed25519';
  if (algorithm === 'ssh-rsa') return 'rsa';
  if (algorithm.startsWith('ecdsa-sha2-')) return 'ecdsa';
  throw new KeyFailure('keyUnsupported', algorithm);
}

function lockedKeyType(text: string): SSHKeyType | null {
  const publicKey = readLockedPublicKey(privateKeyBlock(text));
  if (publicKey) return keyType(publicKey);
  if (text.includes('BEGIN RSA PRIVATE KEY')) return 'rsa';
  return text.includes('BEGIN EC PRIVATE KEY') ? 'ecdsa' : null;
}

import { createPrivateKey, createPublicKey, diffieHellman, randomBytes } from 'node:crypto';
import { createFailure } from '#contract/failure.ts';

/** Our half of a key exchange in a group that the server has chosen (RFC 4419). */
export interface GroupExchange {
  publicKey: Buffer;
  computeSecret(theirPublicKey: Buffer): Buffer;
}

const fewestBits = 2048;
export const mostBits = 4096;
/** Bytes of the secret exponent: twice the strength of the strongest cipher. */
const exponentSize = 64;

/**
 * Node's own class first proves the group's prime. For 4096 bits that stops the whole process for five seconds.
 * OpenSSH's client doesn't look either: the host's key vouches for the group.
 */
export function exchangeInGroup(prime: Buffer, generator: Buffer): GroupExchange {
  const bits = bitsOf(prime);
  if (bits < fewestBits || bits > mostBits)
    throw createFailure(`The server wants a key exchange of ${bits} bits.`, { code: 'server_misbehaves' });
  const group = sequence(diffieHellmanType, sequence(integer(prime), integer(generator)));
  const privateKey = createPrivateKey({
    key: sequence(integer(Buffer.of(0)), group, field(0x04, integer(randomBytes(exponentSize)))),
    format: 'der',
    type: 'pkcs8',
  });
  const raise = (base: Buffer) =>
    diffieHellman({
      privateKey,
      publicKey: createPublicKey({
        key: sequence(group, field(0x03, Buffer.concat([Buffer.of(0), integer(base)]))),
        format: 'der',
        type: 'spki',
      }),
    });
  return { publicKey: raise(generator), computeSecret: raise };
}

function bitsOf(number: Buffer): number {
  const start = number.findIndex((byte) => byte !== 0);
  return start < 0 ? 0 : (number.length - start) * 8 - Math.clz32(number[start] as number) + 24;
}

// ASN.1, as far as keys for Diffie-Hellman (PKCS #3) need it.

function field(tag: number, content: Buffer): Buffer {
  const { length } = content;
  const size = length < 128 ? [length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.of(tag, ...size), content]);
}

const sequence = (...parts: Buffer[]) => field(0x30, Buffer.concat(parts));

function integer(number: Buffer): Buffer {
  const start = number.findIndex((byte) => byte !== 0);
  const digits = start < 0 ? Buffer.of(0) : number.subarray(start);
  return field(0x02, (digits[0] as number) & 128 ? Buffer.concat([Buffer.of(0), digits]) : digits);
}

const diffieHellmanType = Buffer.from('06092a864886f70d010301', 'hex');

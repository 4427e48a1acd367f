import { createHmac } from 'node:crypto';

/** The six digits of RFC 6238 for this moment; null when the seed isn't Base32. */
export function oneTimePassword(seed: string, now = Date.now()): string | null {
  const key = readBase32(seed);
  if (!key?.length) return null;
  const step = Buffer.alloc(8);
  step.writeBigUInt64BE(BigInt(Math.floor(now / 30_000)));
  const digest = createHmac('sha1', key).update(step).digest();
  const offset = (digest.at(-1) as number) & 15;
  return String((digest.readUInt32BE(offset) & 0x7fffffff) % 1_000_000).padStart(6, '0');
}

function readBase32(text: string): Buffer | null {
  const digits = text.toUpperCase().replace(/[\s=-]/g, '');
  const bytes: number[] = [];
  let bits = 0;
  let value = 0;
  for (const digit of digits) {
    const number = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'.indexOf(digit);
    if (number < 0) return null;
    value = ((value << 5) | number) & 0xfff;
    bits += 5;
    if (bits < 8) continue;
    bits -= 8;
    bytes.push((value >> bits) & 255);
  }
  return Buffer.from(bytes);
}

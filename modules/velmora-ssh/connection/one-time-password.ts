import { createHmac } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { SSHServer } from '#contract/ssh/connection.ts';
import type { Attempt } from './attempt.ts';

/** Milliseconds. */
const lifetime = 30_000;
const timeBetweenNews = 10_000;

/** By login, the code that was sent last: a server takes each one once, whichever session sends it. */
const sent = new Map<string, string>();

/** Waits for the next code where this one was sent before. Null when the seed isn't Base32. */
export async function unusedCode(
  { username, host, port, otpSecret }: SSHServer,
  { signal, tellCodeWait }: Attempt,
): Promise<string | null> {
  const login = `${username}@${host}:${port}`;
  const now = () => oneTimePassword(otpSecret ?? '');
  let code = now();
  for (; code !== null && sent.get(login) === code; code = now()) {
    const left = lifetime - (Date.now() % lifetime);
    tellCodeWait?.(Math.ceil(left / timeBetweenNews) * (timeBetweenNews / 1000));
    await pause(left % timeBetweenNews || timeBetweenNews, undefined, { signal });
  }
  if (code !== null) sent.set(login, code);
  return code;
}

/** The six digits of RFC 6238 for this moment; null when the seed isn't Base32. */
function oneTimePassword(seed: string): string | null {
  const key = readBase32(seed);
  if (!key?.length) return null;
  const step = Buffer.alloc(8);
  step.writeBigUInt64BE(BigInt(Math.floor(Date.now() / lifetime)));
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

import { createHmac, randomBytes } from 'node:crypto';
import { sameText } from './same-text.ts';

const lifetime = 3_600_000;

/** Whoever has the key of the running host can make one: that is how a second start shows a working address. */
export function makeOneTimeCode(key: string, name = randomBytes(16).toString('hex')): string {
  const ticket = `${(Date.now() + lifetime).toString(36)}.${name}`;
  return `${ticket}.${sign(key, ticket)}`;
}

/** What stays the same in a code that is made out of another one. */
export const nameOfCode = (code: string): string => code.split('.')[1] ?? '';

export class OneTimeCodes {
  /** New with each start, so no code outlives its host. */
  readonly key = randomBytes(32).toString('base64url');
  private readonly used = new Map<string, number>();

  /** Whether we have made it, and not too long ago. It may have been used. */
  isOurs(code: string): boolean {
    const [expiry = '', name, signature = ''] = code.split('.');
    return (
      sameText(signature, sign(this.key, `${expiry}.${name}`)) && Number.parseInt(expiry, 36) > Date.now()
    );
  }

  isGood(code: string): boolean {
    return this.isOurs(code) && !this.used.has(code);
  }

  /** True once for each good code. */
  take(code: string): boolean {
    if (!this.isGood(code)) return false;
    for (const [old, forgetAt] of this.used) if (forgetAt < Date.now()) this.used.delete(old);
    this.used.set(code, Date.now() + lifetime);
    return true;
  }
}

const sign = (key: string, ticket: string): string =>
  createHmac('sha256', key).update(ticket).digest('hex').slice(0, 32);

import { createHmac, randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { clearing } from './leftovers.ts';
import type { OwnAddress } from './own-address.ts';
import { sameText } from './same-text.ts';

/** Long enough for a slow start with a few reloads. */
const freshFor = 120_000;

/**
 * Tells which browsers have been cleared of foreign workers since this start, and by which name each was let in. They
 * show a cookie for it. Other ports get to see that too, so it lets nobody in for long.
 */
export class ClearedBrowsers {
  private readonly key = randomBytes(32);
  private readonly confirmed = new Set<string>();
  private readonly letInAt = new Map<string, number>();

  /**
   * The browser has come to where only the clearing answer leads. It goes there when all is cleared, but shows the cookie
   * before that, also with pages that a worker still gets to see.
   */
  confirm(browser: string): void {
    this.confirmed.add(browser);
  }

  isConfirmed(browser: string): boolean {
    return this.confirmed.has(browser);
  }

  /**
   * The browser has just shown who it is, and its login may not be stored yet: clearing has taken the old one, and pages
   * can be left at any moment.
   */
  isFresh(browser: string): boolean {
    return performance.now() - (this.letInAt.get(browser) ?? Number.NEGATIVE_INFINITY) < freshFor;
  }

  /** The browser's name, or null. */
  find({ headers }: IncomingMessage, own: OwnAddress): string | null {
    for (const cookie of headers.cookie?.split('; ') ?? []) {
      const [name, browser = '', signature = ''] = cookie.split(/[=.]/);
      if (name === cookieName(own) && sameText(signature, this.sign(browser, own))) return browser;
    }
    return null;
  }

  /** Headers of an answer that clears the browser. It has to lead on: a worker sees the answer, but not where to. */
  clear(request: IncomingMessage, own: OwnAddress, browser: string): Record<string, string> {
    // Clearing it once more doesn't make it fresh again.
    if (!this.letInAt.has(browser)) this.letInAt.set(browser, performance.now());
    return {
      ...clearing(request),
      'set-cookie': `${cookieName(own)}=${browser}.${this.sign(browser, own)}; Path=/; Max-Age=31536000; HttpOnly; SameSite=Lax`,
    };
  }

  private sign(browser: string, { host }: OwnAddress): string {
    return createHmac('sha256', this.key).update(`${host} ${browser}`).digest('hex');
  }
}

const cookieName = ({ port }: OwnAddress): string => `velmora-${port}`;

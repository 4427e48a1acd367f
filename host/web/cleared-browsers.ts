import { createHmac, randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { OwnAddress } from './own-address.ts';
import { sameText } from './same-text.ts';

/**
 * Tells which browsers have been cleared of foreign workers since this start, and by which name each was let in. They
 * show a cookie for it. Other ports get to see that too, but it lets nobody in: it only says that no worker stands
 * between us and this browser.
 */
export class ClearedBrowsers {
  readonly #key = randomBytes(32);
  readonly #confirmed = new Set<string>();

  /**
   * The browser has come to where only the clearing answer leads. It goes there when all is cleared, but shows the cookie
   * before that, also with pages that a worker still gets to see.
   */
  confirm(browser: string): void {
    this.#confirmed.add(browser);
  }

  isConfirmed(browser: string): boolean {
    return this.#confirmed.has(browser);
  }

  /** The browser's name, or null. */
  find(request: IncomingMessage, own: OwnAddress): string | null {
    for (const cookie of request.headers.cookie?.split('; ') ?? []) {
      const [name, browser = '', signature = ''] = cookie.split(/[=.]/);
      if (name === cookieName(own) && sameText(signature, this.#sign(browser, own, request))) return browser;
    }
    return null;
  }

  /** Headers of an answer that clears the browser. It has to lead on: a worker sees the answer, but not where to. */
  clear(request: IncomingMessage, own: OwnAddress, browser: string): Record<string, string> {
    const value = `${browser}.${this.#sign(browser, own, request)}`;
    return {
      // Others may take the script of a new worker out of their cache. Chromium asks us, and takes long to clear that.
      'clear-site-data': request.headers['sec-ch-ua'] ? '"storage"' : '"cache", "storage"',
      'set-cookie': `${cookieName(own)}=${value}; Path=/; Max-Age=31536000; HttpOnly; SameSite=Lax`,
    };
  }

  /** Other ports could set the cookie in another browser of the user's. */
  #sign(browser: string, { host }: OwnAddress, { headers }: IncomingMessage): string {
    const text = JSON.stringify([host, browser, headers['user-agent']]);
    return createHmac('sha256', this.#key).update(text).digest('hex');
  }
}

const cookieName = ({ port }: OwnAddress): string => `velmora-${port}`;

import { hostAddress } from '#contract/host-addresses.ts';
import type { SignInBrowser, SignInResult } from '#contract/platform/web.ts';
import { askPageToSignIn } from '#core/ask-page.ts';

export interface HostSignInBrowser extends SignInBrowser {
  /** Where the newest page was opened: the way back leads there too, "localhost" and another port of a tunnel included. */
  leadBackTo(origin: string): void;
  /**
   * The browser comes back without a credential, so only a return whose `state` is waited for counts, each once. False
   * for any other.
   */
  takeReturn(url: URL): boolean;
}

/** A sign-in page that has stood open for a day leads nowhere. */
const patienceMs = 24 * 3_600_000;

/** A sign-in waits here, so it outlives the page that has begun it. */
export function createSignInBrowser(): HostSignInBrowser {
  const awaited = new Map<string, { redirectUri: string; resolve: (result: SignInResult) => void }>();
  let pageOrigin = 'http://127.0.0.1';
  return {
    leadBackTo(origin) {
      pageOrigin = origin;
    },
    returnAddress: (route) => pageOrigin + hostAddress.signInReturn + route,
    async open(url, redirectUri, state, signal) {
      if (signal?.aborted) return { type: 'dismiss' };
      const { promise: ended, resolve } = Promise.withResolvers<SignInResult>();
      awaited.set(state, { redirectUri, resolve });
      const dismiss = () => resolve({ type: 'dismiss' });
      signal?.addEventListener('abort', dismiss, { once: true });
      const timer = setTimeout(() => resolve({ type: 'cancel' }), patienceMs).unref();
      const done = new AbortController();
      const givenUp = askPageToSignIn(url, done.signal).then((): SignInResult => ({ type: 'cancel' }));
      try {
        return await Promise.race([ended, givenUp]);
      } finally {
        awaited.delete(state);
        signal?.removeEventListener('abort', dismiss);
        clearTimeout(timer);
        done.abort();
      }
    },
    takeReturn(url) {
      // The account service adds to the state what it needs itself, after a "~".
      const state = url.searchParams.get('state')?.split('~', 1)[0] ?? '';
      const waiting = awaited.get(state);
      if (!waiting || !url.href.startsWith(waiting.redirectUri)) return false;
      awaited.delete(state);
      waiting.resolve({ type: 'success', url: url.href });
      return true;
    },
  };
}

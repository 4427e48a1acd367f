import type { SignInBrowser } from '#contract/platform/web.ts';

let installed: SignInBrowser | null = null;

/** Called by the host's core, and by tests that play the browser. */
export function installSignInBrowser(browser: SignInBrowser): void {
  installed = browser;
}

/** The way through the user's browser for sign-ins, which run in the host alone. */
export function signInBrowser(): SignInBrowser {
  if (!installed) throw new Error('There is no host to sign in with.');
  return installed;
}

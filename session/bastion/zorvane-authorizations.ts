import { AppError } from '#core/errors/app-error.ts';
import { signInBrowser } from '#platform/sign-in-browser.ts';

/** The user approves something at an instance, in the browser. */
export interface ZorvaneAuthorizationRequest {
  /** Sent to the instance, which gives it back. */
  state: string;
  redirectURI: string;
}

export const newAuthorization = (): ZorvaneAuthorizationRequest => ({
  state: crypto.randomUUID(),
  redirectURI: signInBrowser().returnAddress('zorvane-authorize'),
});

/** Resolves to what the instance's page has sent back with the user's approval. */
export async function authorizeInBrowser(
  page: string,
  { state, redirectURI }: ZorvaneAuthorizationRequest,
  signal?: AbortSignal,
): Promise<URLSearchParams> {
  const result = await signInBrowser()
    .open(page, redirectURI, state, signal)
    .catch((cause) => {
      throw new AppError('errors:zorvane.authPageFailed', {}, { cause });
    });
  if (result.type === 'error') throw new AppError('errors:zorvane.authIncomplete');
  if (result.type !== 'success') throw new AppError('errors:zorvane.authCancelled');
  const returned = new URL(result.url).searchParams;
  if (returned.get('state') !== state) throw new AppError('errors:zorvane.authSecurity');
  if (returned.get('error')) throw new AppError('errors:zorvane.authDenied');
  return returned;
}

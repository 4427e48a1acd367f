import { AppError } from '#core/errors/app-error.ts';
import { platform } from '#platform/platform.ts';

/** The user approves something at an instance, in the browser. */
export interface ZorvaneAuthorization {
  kind: 'asset' | 'provisioning';
  /** Sent to the instance, which gives it back. */
  state: string;
  promise: Promise<unknown>;
  settledAt: number | null;
}

export interface ZorvaneAuthorizationRequest {
  state: string;
  redirectURI: string;
}

/** How long a finished one can still be found, in milliseconds: the way back may be slower than the answer. */
const retention = 300_000;

const authorizations = new Map<string, ZorvaneAuthorization>();
let last: Promise<unknown> = Promise.resolve();

/** One after another: the browser shows a single page to the user. */
export function runZorvaneAuthorization<Result>(
  kind: ZorvaneAuthorization['kind'],
  run: (request: ZorvaneAuthorizationRequest) => Promise<Result>,
): Promise<Result> {
  const state = crypto.randomUUID();
  const promise = last.then(() => {
    forgetOld();
    authorizations.set(state, authorization);
    return run({ state, redirectURI: platform().signInBrowser.returnAddress('zorvane-authorize') });
  });
  const authorization: ZorvaneAuthorization = { kind, state, promise, settledAt: null };
  const settle = () => {
    authorization.settledAt = Date.now();
  };
  last = promise.then(settle, settle);
  return promise;
}

/** For the screen that the browser comes back to. Null when it came too late, or for the second time. */
export function consumeZorvaneAuthorization(state: string): ZorvaneAuthorization | null {
  const authorization = authorizations.get(state.trim()) ?? null;
  authorizations.delete(state.trim());
  return authorization;
}

/** Resolves to what the instance's page has sent back with the user's approval. */
export async function authorizeInBrowser(
  page: string,
  { state, redirectURI }: ZorvaneAuthorizationRequest,
  signal?: AbortSignal,
): Promise<URLSearchParams> {
  const result = await platform()
    .signInBrowser.open(page, redirectURI, state, signal)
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

function forgetOld(): void {
  const oldest = Date.now() - retention;
  for (const [state, { settledAt }] of authorizations) {
    if (settledAt !== null && settledAt < oldest) authorizations.delete(state);
  }
}

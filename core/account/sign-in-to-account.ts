import { AppError } from '#core/errors/app-error.ts';
import { signInBrowser } from '#platform/sign-in-browser.ts';
import { officialServiceURL } from './account-settings.ts';
import { parseClientLoginReturnURL, verifyClientLoginSnapshot } from './login-snapshot.ts';
import type { OfficialAccount } from './official-account-record.ts';
import { saveOfficialAccount } from './official-account-store.ts';
import { selectLoginAccountAPI } from './official-api-client.ts';

/** Through the user's browser. The signal gives it up: nothing is stored then, and it rejects. */
export async function signInToAccount(signal?: AbortSignal): Promise<OfficialAccount> {
  const { createAuthorizationRequest, exchangeCode } = await import('./identity-client.ts');
  const [request, accountApiUrl] = await Promise.all([
    createAuthorizationRequest(signInBrowser().returnAddress('authorize')),
    selectLoginAccountAPI(),
  ]);
  const { state, nonce, redirectUri, codeChallenge: challenge } = request;
  const page = `${officialServiceURL()}/auth/client?authorization_url=${encodeURIComponent(request.url)}`;
  const { url, snapshot } = parseClientLoginReturnURL(await openInBrowser(page, redirectUri, state, signal));
  // A refusal comes back without a snapshot.
  if (new URL(url).searchParams.has('error')) throw new AppError('errors:account.failed');
  const { sub, user } = await verifyClientLoginSnapshot(snapshot, { state, nonce, challenge, redirectUri });
  const { tokens, validate } = await exchangeCode(request, url);
  if ((await validate()) !== sub) throw new AppError('errors:account.validationFailed');
  signal?.throwIfAborted();
  const account = { accountApiUrl, ...tokens, user };
  try {
    await saveOfficialAccount(account);
  } catch (cause) {
    throw new AppError('errors:account.saveFailed', {}, { cause });
  }
  return account;
}

async function openInBrowser(
  page: string,
  redirectUri: string,
  state: string,
  signal?: AbortSignal,
): Promise<string> {
  const result = await signInBrowser()
    .open(page, redirectUri, state, signal)
    .catch((cause) => {
      throw new AppError('errors:account.browserFailed', {}, { cause });
    });
  if (result.type === 'success') return result.url;
  throw new AppError(result.type === 'error' ? 'errors:account.failed' : 'errors:account.cancelled');
}

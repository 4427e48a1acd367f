// The standard sign-in of the account (OpenID Connect, authorization code with PKCE). Load it when it is needed: most
// starts of the app need none of it.

import * as oauth from 'oauth4webapi';
import { asPlainRecord } from '#contract/plain-record.ts';
import { AppError } from '#core/errors/app-error.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import { readText } from '#core/record-reader.ts';
import { platform } from '#platform/platform.ts';
import { officialIdentityIssuer } from './account-settings.ts';
import { decodeTokenPart } from './decode-token.ts';
import type { OfficialTokens } from './official-account-record.ts';

export interface AuthorizationRequest {
  /** The identity server's page. */
  url: string;
  state: string;
  nonce: string;
  codeVerifier: string;
  codeChallenge: string;
  redirectUri: string;
}

export interface TokenAnswer {
  tokens: OfficialTokens;
  /** Checks the ID token, and resolves to whom it names. */
  validate(): Promise<string>;
}

const client: oauth.Client = { client_id: 'velmora' };
const scope = 'openid profile email offline_access';
const timeoutMs = 30_000;

export async function createAuthorizationRequest(redirectUri: string): Promise<AuthorizationRequest> {
  const server = await discover();
  const request = {
    state: oauth.generateRandomState(),
    nonce: oauth.generateRandomNonce(),
    codeVerifier: oauth.generateRandomCodeVerifier(),
    redirectUri,
  };
  const codeChallenge = await oauth.calculatePKCECodeChallenge(request.codeVerifier);
  const url = new URL(server.authorization_endpoint ?? '');
  const parameters = {
    client_id: client.client_id,
    redirect_uri: redirectUri,
    response_type: 'code',
    scope,
    state: request.state,
    nonce: request.nonce,
    code_challenge: codeChallenge,
    code_challenge_method: 'S256',
  };
  for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value);
  return { ...request, codeChallenge, url: url.href };
}

/** Takes the address that the sign-in has led back to. */
export async function exchangeCode(request: AuthorizationRequest, returnUrl: string): Promise<TokenAnswer> {
  const server = await discover();
  const { state, nonce, codeVerifier, redirectUri } = request;
  const parameters = readReturn(server, returnUrl, state);
  try {
    const response = await oauth.authorizationCodeGrantRequest(
      server,
      client,
      oauth.None(),
      parameters,
      redirectUri,
      codeVerifier,
      options(),
    );
    const explain = (refusal: Response) => oauth.processAuthorizationCodeResponse(server, client, refusal);
    return await readAnswer(response, 'errors:account.tokensMissing', explain, nonce);
  } catch (cause) {
    throw cause instanceof AppError ? cause : new AppError('errors:account.exchangeFailed', {}, { cause });
  }
}

export async function refreshTokens(refreshToken: string): Promise<TokenAnswer> {
  const server = await discover();
  // Without scopes it is for the granted ones. Asking for one that was not granted would be refused.
  const response = await oauth.refreshTokenGrantRequest(
    server,
    client,
    oauth.None(),
    refreshToken,
    options(),
  );
  return readAnswer(response, 'errors:account.refreshMissing', (refusal) =>
    oauth.processRefreshTokenResponse(server, client, refusal),
  );
}

export async function revokeRefreshToken(refreshToken: string): Promise<void> {
  const additionalParameters = { token_type_hint: 'refresh_token' };
  const response = await oauth.revocationRequest(await discover(), client, oauth.None(), refreshToken, {
    ...options(),
    additionalParameters,
  });
  await oauth.processRevocationResponse(response);
}

/** The identity server no longer takes the refresh token: only a new sign-in helps. */
export const isInvalidOAuthGrant = (error: unknown): boolean =>
  error instanceof oauth.ResponseBodyError && error.error === 'invalid_grant';

async function discover(): Promise<oauth.AuthorizationServer> {
  const issuer = new URL(officialIdentityIssuer());
  try {
    return await oauth.processDiscoveryResponse(issuer, await oauth.discoveryRequest(issuer, options()));
  } catch (cause) {
    throw new AppError('errors:account.unavailable', {}, { cause });
  }
}

function readReturn(server: oauth.AuthorizationServer, url: string, state: string): URLSearchParams {
  let parameters: URLSearchParams;
  try {
    parameters = oauth.validateAuthResponse(server, client, new URL(url), state);
  } catch (error) {
    const refused = error instanceof oauth.AuthorizationResponseError;
    throw new AppError(refused ? 'errors:account.failed' : 'errors:account.validationFailed');
  }
  if (!parameters.has('code')) throw new AppError('errors:account.incomplete');
  return parameters;
}

/** The tokens come before the check, since the refresh token that they replace is already worthless. */
async function readAnswer(
  response: Response,
  missing: TextKey,
  explain: (refusal: Response) => Promise<unknown>,
  nonce?: string,
): Promise<TokenAnswer> {
  if (!response.ok) await explain(response);
  const answer = asPlainRecord(await response.json());
  const [accessToken, refreshToken, idToken] = [
    readText(answer.access_token),
    readText(answer.refresh_token),
    readText(answer.id_token),
  ];
  if (!accessToken || !refreshToken || !idToken) throw new AppError(missing);
  const lifetime = Number(answer.expires_in);
  if (!(lifetime > 0)) throw new AppError('errors:account.expiryMissing');
  return {
    tokens: { accessToken, refreshToken, idToken, expiresAt: Date.now() + lifetime * 1000 },
    validate: async () => subjectOf(idToken, nonce),
  };
}

/**
 * It came straight from the identity server, so its signature tells nothing new. The library would refuse one that is
 * meant for other services too.
 */
function subjectOf(idToken: string, nonce?: string): string {
  const claims = readClaims(idToken);
  const audience = Array.isArray(claims.aud) ? claims.aud : [claims.aud];
  if (claims.iss !== officialIdentityIssuer() || !audience.includes(client.client_id)) {
    throw new AppError('errors:account.appMismatch');
  }
  if (!(Number(claims.exp) * 1000 > Date.now())) throw new AppError('errors:account.expired');
  if (nonce !== undefined && claims.nonce !== nonce) throw new AppError('errors:account.validationFailed');
  return readText(claims.sub);
}

function readClaims(idToken: string): Record<string, unknown> {
  const parts = idToken.split('.');
  if (parts.length !== 3) throw new AppError('errors:account.credentialFormat');
  try {
    return asPlainRecord(decodeTokenPart(parts[1] ?? ''));
  } catch {
    // The parser's own message would quote the claims.
    throw new AppError('errors:account.credentialParse');
  }
}

const options = () => ({
  [oauth.customFetch]: fetchThroughHost,
  // On this machine itself, where a service is developed, nobody listens.
  [oauth.allowInsecureRequests]: /^http:\/\/(127\.0\.0\.1|localhost)(:|\/|$)/.test(officialIdentityIssuer()),
});

async function fetchThroughHost(
  url: string,
  { method, headers, body }: { method: string; headers: Record<string, string>; body?: unknown },
): Promise<Response> {
  const answer = await platform().http.request({
    method: method === 'POST' ? 'POST' : 'GET',
    url,
    headers,
    ...(body !== undefined && body !== null && { body: String(body) }),
    timeoutMs,
    redirect: 'manual',
  });
  return new Response(answer.body || null, { status: answer.status, headers: answer.headers });
}

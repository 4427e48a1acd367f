import { asPlainRecord } from '#contract/plain-record.ts';
import type { HTTPAnswer, HTTPRequest } from '#contract/platform/web.ts';
import { AppError } from '#core/errors/app-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { accountApiOrigins, officialServiceURL } from './account-settings.ts';
import type { OfficialUser } from './official-account-record.ts';

const timeoutMs = 30_000;
const healthTimeoutMs = 10_000;

/** The error table knows this word. */
const tokenRefused = 'ACCESS_TOKEN_INVALID';

/** An error page can be long. */
const readErrorLength = 512;

/** The origin of the account service that answers first. */
export async function selectLoginAccountAPI(): Promise<string> {
  const others = new AbortController();
  try {
    return await Promise.any(accountApiOrigins().map((origin) => probe(origin, others.signal)));
  } catch (error) {
    if (!(error instanceof AggregateError)) throw error;
    throw new AggregateError(error.errors, i18n.t('errors:connection.network'));
  } finally {
    others.abort();
  }
}

/** Sends a request to the account service, and to nobody else: it usually carries the access token. */
export async function fetchOfficialAPI(
  path: string,
  request: Partial<Pick<HTTPRequest, 'method' | 'headers' | 'body'>> = {},
  origin = officialServiceURL(),
): Promise<HTTPAnswer> {
  const leadsAway = path.includes('://') || path.includes('\\') || path.split('/').includes('..');
  if (!path.startsWith('/api/v2/') || leadsAway) throw new Error('Invalid official API path');
  if (!accountApiOrigins().includes(origin)) throw new Error('Invalid account API origin');
  return platform().http.request({
    method: 'GET',
    ...request,
    url: origin + path,
    timeoutMs,
    redirect: 'manual',
  });
}

export async function fetchOfficialUser(accessToken: string, origin?: string): Promise<OfficialUser> {
  const headers = { authorization: `Bearer ${accessToken}` };
  const answer = await fetchOfficialAPI('/api/v2/account', { headers }, origin);
  if (isSuccess(answer)) return JSON.parse(answer.body);
  if (answer.status === 401) throw new Error(tokenRefused);
  if (answer.status === 403) throw new AppError('errors:account.forbidden');
  throw Object.assign(new Error(errorText(answer)), { status: answer.status });
}

export const isTokenRefused = (error: unknown): boolean =>
  error instanceof Error && error.message === tokenRefused;

async function probe(origin: string, signal: AbortSignal): Promise<string> {
  const url = `${origin}/api/health`;
  try {
    const answer = await platform().http.request(
      { method: 'GET', url, timeoutMs: healthTimeoutMs, redirect: 'manual' },
      signal,
    );
    if (!isSuccess(answer)) {
      const { status } = answer;
      throw Object.assign(new Error('Account API endpoint unavailable'), { status });
    }
    if (JSON.parse(answer.body)?.status !== 'ok') throw new Error('Invalid account API health response');
    return origin;
  } catch (cause) {
    throw new Error(url, { cause });
  }
}

function errorText({ status, body }: HTTPAnswer): string {
  const text = body.slice(0, readErrorLength).trim();
  const unknown = i18n.t('errors:account.serviceStatus', { status });
  try {
    const { message, error, code } = asPlainRecord(JSON.parse(text));
    return String(message || error || code || unknown);
  } catch {
    return text || unknown;
  }
}

const isSuccess = ({ status }: HTTPAnswer): boolean => status >= 200 && status < 300;

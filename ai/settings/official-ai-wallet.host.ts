/*
 * Reads the credit balance of the signed-in account from the official service. A 401 leads to one
 * refresh of the account and one more try with the new token; a second 401 is treated like any
 * other failed status.
 */
import { asPlainRecord } from '#contract/plain-record.ts';
import type { HTTPAnswer } from '#contract/platform/web.ts';
import { getOfficialAccessToken, refreshOfficialAccount } from '#core/account/official-account-service.ts';
import { platform } from '#platform/platform.ts';

const timeoutMs = 30_000;
const readErrorLength = 512;

/** The user's credits with the official AI service. */
export async function getOfficialAIWallet(): Promise<{ balance: number | null }> {
  let answer = await request(await getOfficialAccessToken());
  if (answer.status === 401) {
    const account = await refreshOfficialAccount(true);
    // The error table knows this word.
    if (!account) throw new Error('ACCESS_TOKEN_INVALID');
    answer = await request(account.accessToken);
  }
  const { status, body } = answer;
  if (status < 200 || status > 299) {
    // An empty body with status 503 gives the message HTTP 503.
    const message = body.slice(0, readErrorLength).trim() || `HTTP ${status}`;
    throw Object.assign(new Error(message), { status });
  }
  const { balance } = asPlainRecord(JSON.parse(body));
  // Null tells an answer without a numeric balance from a balance of 0.
  return { balance: typeof balance === 'number' ? balance : null };
}

const request = (accessToken: string): Promise<HTTPAnswer> =>
  platform().http.request({
    method: 'GET',
    url: `${platform().build.aiPortalUrl}/api/account/ai/wallet`,
    headers: { Accept: 'application/json', Authorization: `Bearer ${accessToken}` },
    timeoutMs,
    redirect: 'manual',
  });

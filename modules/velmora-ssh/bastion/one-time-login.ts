import { namedFailure } from '#contract/failure.ts';
import type { BastionAccess } from '#contract/ssh/bastion.ts';
import type { PasswordLogin } from '#contract/ssh/connection.ts';
import { requestInstance } from './instance-request.ts';

/** Asks the instance for a login to one asset that its gateway accepts once and not for long. */
export async function fetchOneTimeLogin(
  access: BastionAccess,
  assetId: string,
  signal: AbortSignal,
): Promise<PasswordLogin & { username: string }> {
  const body = JSON.stringify({ assetId, protocol: 'ssh' });
  const answer = await requestInstance(access, 'POST', '/api/portal/one-time-logins', body, signal);
  const { username, password } = readLogin(answer);
  if (typeof username !== 'string' || typeof password !== 'string' || !username || !password) {
    throw namedFailure('one_time_login_missing');
  }
  return { username, authMethod: 'password', password, privateKey: null, passphrase: null };
}

function readLogin(answer: string): { username?: unknown; password?: unknown } {
  try {
    return JSON.parse(answer) ?? {};
  } catch {
    return {}; // the parser's message would quote the answer
  }
}

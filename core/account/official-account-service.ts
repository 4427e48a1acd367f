import { AppError } from '#core/errors/app-error.ts';
import { reportError } from '#core/errors/report-error.ts';
import type { OfficialAccount, OfficialAccountSyncRoute, OfficialUser } from './official-account-record.ts';
import { changeOfficialAccount, clearOfficialAccount, getOfficialAccount } from './official-account-store.ts';
import { fetchOfficialUser, isTokenRefused } from './official-api-client.ts';

/** Access tokens are renewed before they run out: a request must not start with a token that ends on its way. */
const refreshMarginMs = 60_000;

const loadIdentityClient = () => import('./identity-client.ts');

let runningRefresh: { forced: boolean; result: Promise<OfficialAccount | null> } | null = null;

/** Null when signed out, also when the identity server has ended the sign-in. Forced, it also reloads the user. */
export function refreshOfficialAccount(force = false): Promise<OfficialAccount | null> {
  if (runningRefresh && (runningRefresh.forced || !force)) return runningRefresh.result;
  // The one that runs may find nothing to do.
  if (runningRefresh) return runningRefresh.result.then((account) => account && refreshOfficialAccount(true));
  const result = refresh(force).finally(() => {
    runningRefresh = null;
  });
  runningRefresh = { forced: force, result };
  return result;
}

/** Null when signed out. */
export async function getFreshOfficialAccount(): Promise<OfficialAccount | null> {
  const account = await getOfficialAccount();
  return account && isDue(account) ? refreshOfficialAccount() : account;
}

export async function getOfficialAccessToken(): Promise<string> {
  const account = await getFreshOfficialAccount();
  if (!account) throw new AppError('errors:account.required');
  return account.accessToken;
}

/** Asks the account service who is signed in. Null when signed out. */
export async function refreshOfficialProfile(): Promise<OfficialAccount | null> {
  const account = await getFreshOfficialAccount();
  if (!account) return null;
  return reloadUser(account).catch((error) => {
    if (!isTokenRefused(error)) throw error;
    // The identity server gives another one, or has ended the sign-in.
    return refreshOfficialAccount(true);
  });
}

/** A route that is older than the stored one changes nothing. */
export async function saveOfficialAccountRoute(
  userId: string,
  route: OfficialAccountSyncRoute,
): Promise<void> {
  await changeOfficialAccount((account) => {
    if (account?.user.id !== userId) throw new AppError('errors:sync.accountMismatch');
    const { generation = 0, channel, baseUrl } = account.user.sync ?? {};
    const isKnown = generation === route.generation && channel === route.channel && baseUrl === route.baseUrl;
    if (isKnown || generation > route.generation) return account;
    return { ...account, user: { ...account.user, sync: route } };
  });
}

/** Signs out here in any case, and at the identity server if it can be reached. */
export async function logoutOfficialAccount(): Promise<void> {
  try {
    const account = await getOfficialAccount();
    if (account) await (await loadIdentityClient()).revokeRefreshToken(account.refreshToken);
  } catch (error) {
    reportError(error);
  }
  await clearOfficialAccount();
}

async function refresh(force: boolean): Promise<OfficialAccount | null> {
  const account = await getOfficialAccount();
  if (!account || (!force && !isDue(account))) return account;
  const { refreshTokens, isInvalidOAuthGrant } = await loadIdentityClient();
  const isSameSignIn = (other: OfficialAccount | null) => other?.refreshToken === account.refreshToken;
  const answer = await refreshTokens(account.refreshToken).catch((error) => {
    if (!isInvalidOAuthGrant(error)) throw error;
    return null;
  });
  if (!answer) return changeOfficialAccount((current) => (isSameSignIn(current) ? null : current));

  const renewed = await changeOfficialAccount((current) =>
    current && isSameSignIn(current) ? { ...current, ...answer.tokens } : current,
  );
  if (renewed?.refreshToken !== answer.tokens.refreshToken) return renewed;
  if ((await answer.validate()) !== renewed.user.id) throw new AppError('errors:account.validationFailed');
  try {
    return await reloadUser(renewed);
  } catch (error) {
    if (force) throw error;
    reportError(error);
    return renewed;
  }
}

async function reloadUser({ accessToken, accountApiUrl }: OfficialAccount): Promise<OfficialAccount | null> {
  const user = await fetchOfficialUser(accessToken, accountApiUrl);
  return changeOfficialAccount((current) =>
    current?.user.id === user.id ? { ...current, user: withNewerRoute(user, current.user) } : current,
  );
}

/** The answer may have left the server before the user moved to another region. */
function withNewerRoute(user: OfficialUser, stored: OfficialUser): OfficialUser {
  const isOlder = (user.sync?.generation ?? 0) < (stored.sync?.generation ?? 0);
  return isOlder && stored.sync ? { ...user, sync: stored.sync } : user;
}

const isDue = ({ expiresAt }: OfficialAccount): boolean => expiresAt <= Date.now() + refreshMarginMs;

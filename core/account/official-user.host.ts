import { unlessUnreadable } from '#core/database/unreadable-secret.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { isSigningIn } from './account-changes.ts';
import { readSignedInAccount, type SignedInAccount } from './official-account-record.ts';
import {
  logoutOfficialAccount,
  refreshOfficialAccount,
  refreshOfficialProfile,
} from './official-account-service.ts';
import { getOfficialAccount } from './official-account-store.ts';
import { signInToAccount } from './sign-in-to-account.ts';

export { logoutOfficialAccount };

let signIn: { ended: Promise<void>; giveUp: AbortController } | null = null;

/** Who is signed in, without the tokens. Null when signed out. */
export async function readOfficialUser(): Promise<SignedInAccount | null> {
  const account = await getOfficialAccount().catch(async (error) => {
    unlessUnreadable(error);
    return readSignedInAccount(await openVelmoraDatabase());
  });
  if (!account) return null;
  const { name, mail, avatar, ...user } = account.user;
  // The service may have sent anything, which would keep the screens from being shown at each start.
  const texts = Object.entries({ name, mail, avatar }).filter(([, value]) => typeof value === 'string');
  return { accountApiUrl: account.accountApiUrl, user: { ...user, ...Object.fromEntries(texts) } };
}

/** Asks the account service who is signed in. */
export async function reloadOfficialUser(): Promise<void> {
  await refreshOfficialProfile();
}

/** An account that was deleted at the identity server is no longer signed in afterwards. */
export async function checkOfficialSignIn(): Promise<void> {
  await refreshOfficialAccount(true);
}

/**
 * Opens the sign-in page, also when one is open: the earlier sign-in is given up. Resolves when the user is signed in or
 * it was given up here, and goes on without a page.
 */
export function loginOfficialAccount(): Promise<void> {
  signIn?.giveUp.abort();
  const giveUp = new AbortController();
  const ended = signInToAccount(giveUp.signal)
    .then(
      () => {},
      (error) => {
        if (!giveUp.signal.aborted) throw error;
      },
    )
    .finally(() => {
      if (signIn?.giveUp !== giveUp) return;
      signIn = null;
      isSigningIn.set(false);
    });
  signIn = { ended, giveUp };
  isSigningIn.set(true);
  return ended;
}

/** Resolves like the sign-in that runs, at once when there is none. */
export async function joinOfficialLogin(): Promise<void> {
  await signIn?.ended;
}

export async function cancelOfficialLogin(): Promise<void> {
  signIn?.giveUp.abort();
}

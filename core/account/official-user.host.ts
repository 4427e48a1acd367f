import type { SignedInAccount } from './official-account-record.ts';
import { getOfficialAccount } from './official-account-store.ts';

/** Who is signed in, without the tokens. Null when signed out. */
export async function readOfficialUser(): Promise<SignedInAccount | null> {
  const account = await getOfficialAccount();
  return account && { accountApiUrl: account.accountApiUrl, user: account.user };
}

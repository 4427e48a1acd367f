import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import { isOfficialAccountAvailable } from '#core/account/account-settings.ts';
import type { SignedInAccount } from '#core/account/official-account-record.ts';

/**
 * Owner of a configuration that was made where this build knows no account service. There is nobody to ask then, so the
 * user's own storage works without an account. The first one who signs in later takes the configuration over.
 */
export const localOwnerId = 'local';

export type SyncAccess =
  | { status: 'signed-out'; account: null }
  | {
      status: 'account-mismatch';
      account: SignedInAccount;
      ownerAccountId: string;
      /** Or the id, where there is no address. */
      ownerAccountMail: string;
    }
  | { status: 'allowed'; account: SignedInAccount | null };

export type SyncOwner = Pick<CloudSyncConfig, 'ownerAccountId' | 'ownerAccountMail'>;

/** A configuration belongs to the account that it was made with. Without one it is only asked who is there. */
export function evaluateSyncAccess(account: SignedInAccount | null, config?: SyncOwner | null): SyncAccess {
  if (!isOfficialAccountAvailable()) return { status: 'allowed', account };
  if (!account) return { status: 'signed-out', account };
  if (!config || [account.user.id, localOwnerId].includes(config.ownerAccountId)) {
    return { status: 'allowed', account };
  }
  const { ownerAccountId, ownerAccountMail } = config;
  return {
    status: 'account-mismatch',
    account,
    ownerAccountId,
    ownerAccountMail: ownerAccountMail || ownerAccountId,
  };
}

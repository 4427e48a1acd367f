import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import { isOfficialAccountAvailable } from '#core/account/account-settings.ts';
import type { OfficialAccount, SignedInAccount } from '#core/account/official-account-record.ts';
import { getFreshOfficialAccount } from '#core/account/official-account-service.ts';
import { getOfficialAccount } from '#core/account/official-account-store.ts';
import { AppError } from '#core/errors/app-error.ts';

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

type SyncOwner = Pick<CloudSyncConfig, 'ownerAccountId' | 'ownerAccountMail'>;

class SyncAccessError extends AppError {
  override name = 'SyncAccessError';
  readonly status: Exclude<SyncAccess['status'], 'allowed'>;

  constructor(status: SyncAccessError['status']) {
    super(status === 'signed-out' ? 'errors:sync.accountRequired' : 'errors:sync.accountMismatch');
    this.status = status;
  }
}

export const isSyncAccessError = (error: unknown): error is SyncAccessError =>
  error instanceof SyncAccessError;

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

export const getSyncAccess = async (config?: SyncOwner | null): Promise<SyncAccess> =>
  evaluateSyncAccess(await getOfficialAccount(), config);

/** Null only where this build knows no account service. */
export async function requireSyncAccess(config?: SyncOwner | null): Promise<SignedInAccount | null> {
  const access = await getSyncAccess(config);
  if (access.status !== 'allowed') throw new SyncAccessError(access.status);
  return access.account;
}

/** The signed-in account, with a token that lasts, if the configuration is its own. */
export async function requireOwner({
  ownerAccountId,
}: Pick<CloudSyncConfig, 'ownerAccountId'>): Promise<OfficialAccount> {
  const account = isOfficialAccountAvailable() ? await getFreshOfficialAccount() : null;
  if (!account) throw new AppError('errors:sync.accountRequired');
  if (account.user.id !== ownerAccountId) throw new AppError('errors:sync.accountMismatch');
  return account;
}

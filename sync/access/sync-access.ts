import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import { isOfficialAccountAvailable } from '#core/account/account-settings.ts';
import type { OfficialAccount, SignedInAccount } from '#core/account/official-account-record.ts';
import { getFreshOfficialAccount } from '#core/account/official-account-service.ts';
import { getOfficialAccount } from '#core/account/official-account-store.ts';
import { AppError } from '#core/errors/app-error.ts';
import { evaluateSyncAccess, type SyncAccess, type SyncOwner } from './sync-owner.ts';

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

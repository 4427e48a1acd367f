import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import { getCloudSyncConfig, updateCloudSyncConfig } from '#core/cloud-sync/cloud-sync-config-store.ts';
import { AppError } from '#core/errors/app-error.ts';
import { requireSyncAccess } from '#sync/access/sync-access.ts';
import { localOwnerId } from '#sync/access/sync-owner.ts';
import { hasSameSyncTarget } from '#sync/remote/sync-target.ts';

/** The stored configuration, if whoever is signed in may use it. */
export async function requireConfig(): Promise<CloudSyncConfig> {
  const config = await getCloudSyncConfig();
  if (!config) throw new AppError('errors:sync.notConfigured');
  const account = await requireSyncAccess(config);
  if (!account || config.ownerAccountId !== localOwnerId) return config;
  const owner = { ownerAccountId: account.user.id, ownerAccountMail: account.user.mail ?? '' };
  return requireStored(await updateCloudSyncConfig((current) => ({ ...current, ...owner })));
}

export function requireStored(config: CloudSyncConfig | null): CloudSyncConfig {
  if (!config) throw new AppError('errors:sync.configRemoved');
  return config;
}

/** Throws when the user has set up another place since `expected` was read. */
export function requireSameConfig(expected: CloudSyncConfig, current: CloudSyncConfig): void {
  const isSame = expected.ownerAccountId === current.ownerAccountId && hasSameSyncTarget(expected, current);
  if (!isSame) throw new AppError('errors:sync.configChanged');
}

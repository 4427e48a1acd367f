import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import { iCloudSyncProvider } from './icloud-sync-provider.ts';
import { nativeSyncProvider } from './native-sync-provider.ts';
import type { SyncProvider } from './sync-provider.ts';

export const getSyncProvider = ({ provider }: Pick<CloudSyncConfig, 'provider'>): SyncProvider =>
  provider === 'icloud' ? iCloudSyncProvider : nativeSyncProvider;

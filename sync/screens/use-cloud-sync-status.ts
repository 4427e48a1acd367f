import { useSyncExternalStore } from 'react';
import { getCloudSyncStatus, subscribeCloudSyncStatus } from '#sync/engine/cloud-sync-status.ts';

export const useCloudSyncStatus = () => useSyncExternalStore(subscribeCloudSyncStatus, getCloudSyncStatus);

import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import { defaultPlaceSettings } from './sync-places.ts';

const defaultAutoSyncIntervalSeconds = 30;
export const minAutoSyncIntervalSeconds = 10;
export const maxAutoSyncIntervalSeconds = 3600;

export function createDefaultCloudSyncConfig(
  ownerAccountId: string,
  ownerAccountMail: string,
): CloudSyncConfig {
  return {
    ownerAccountId,
    ownerAccountMail,
    provider: 'official',
    ...defaultPlaceSettings(),
    autoSyncEnabled: true,
    autoSyncIntervalSeconds: defaultAutoSyncIntervalSeconds,
    lastSyncVersion: 0,
    localDirty: false,
    localRevision: 0,
  };
}

export function normalizeAutoSyncIntervalSeconds(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0) {
    return defaultAutoSyncIntervalSeconds;
  }
  return Math.min(maxAutoSyncIntervalSeconds, Math.max(minAutoSyncIntervalSeconds, Math.round(value)));
}

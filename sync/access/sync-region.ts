import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';

export type SyncChannel = 'global' | 'cn-mainland';

/** Where an account's data lies. A new generation begins empty: the data of the old one stays where it was. */
export interface SyncRegionRoute {
  baseUrl: string;
  channel: SyncChannel;
  /** From 1. */
  generation: number;
  channels: { id: string; name: string; enabled: boolean }[];
}

/** Identifies the place that an official configuration syncs with. */
export const officialSyncScope = (
  ownerAccountId: string,
  { channel, generation }: Pick<SyncRegionRoute, 'channel' | 'generation'>,
): string => `${ownerAccountId}/${channel}/${generation}`;

/** The account's data lies elsewhere now. One without a scope comes from the time of the first region. */
export function requiresRegionConfirmation(
  { provider, officialScope, ownerAccountId }: CloudSyncConfig,
  route: Pick<SyncRegionRoute, 'channel' | 'generation'>,
): boolean {
  if (provider !== 'official' || officialScope === officialSyncScope(ownerAccountId, route)) return false;
  return Boolean(officialScope) || route.channel !== 'global' || route.generation !== 1;
}

/** As if this device had never synced with the new place. What its library was made from stays known. */
export function resetOfficialSyncBaseline(config: CloudSyncConfig, officialScope: string): CloudSyncConfig {
  const { lastSyncAt, lastSyncDevice, lastRemoteSignature, passphraseCheck, ...kept } = config;
  return {
    ...kept,
    officialScope,
    lastSyncVersion: 0,
    lastSyncAssetLogos: [],
    assetLogoWarnings: [],
  };
}

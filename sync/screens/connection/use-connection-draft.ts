import { useState } from 'react';
import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SignedInAccount } from '#core/account/official-account-record.ts';
import { createDefaultCloudSyncConfig } from '#core/cloud-sync/cloud-sync-defaults.ts';
import { localOwnerId } from '#sync/access/sync-owner.ts';
import { officialSyncScope } from '#sync/access/sync-region.ts';
import type { SyncRegionSelection } from '#sync/engine/configuration.ts';
import type { DraftProps } from './draft.ts';
import { firstProvider } from './provider-field.tsx';
import { type SyncRegion, useSyncRegion } from './use-sync-region.ts';
import { validateCloudSyncConfig } from './validate-cloud-sync-config.ts';

export interface ConnectionDraft extends DraftProps {
  region: SyncRegion;
  /** Null: the region that the account uses. */
  chosenRegion: SyncRegionSelection | null;
  chooseRegion: (chosen: SyncRegionSelection | null) => void;
  /** The place can't be looked at before it is saved. */
  isNewRegion: boolean;
  /** What was entered, for the account that is signed in. Throws what is missing. */
  read: () => CloudSyncConfig;
  /** The same for a look at the place, before it is saved. */
  readForTest: () => CloudSyncConfig;
}

/** A connection while it is edited. It begins with `stored`, or anew. */
export function useConnectionDraft(
  account: SignedInAccount | null,
  stored?: CloudSyncConfig,
): ConnectionDraft {
  const [draft, setDraft] = useState<CloudSyncConfig>(
    () => stored ?? { ...createDefaultCloudSyncConfig(localOwnerId, ''), provider: firstProvider() },
  );
  const [chosenRegion, chooseRegion] = useState<SyncRegionSelection | null>(null);
  const isOfficial = draft.provider === 'official';
  const region = useSyncRegion(isOfficial && account ? account.user.id : null);
  const { route } = region;

  const read = () => {
    const owner = account && { ownerAccountId: account.user.id, ownerAccountMail: account.user.mail ?? '' };
    return validateCloudSyncConfig({ ...draft, ...owner });
  };
  return {
    draft,
    setDraft,
    region,
    chosenRegion,
    chooseRegion,
    isNewRegion: isOfficial && chosenRegion !== null && chosenRegion.channel !== route?.channel,
    read,
    readForTest() {
      const config = read();
      return isOfficial && route
        ? { ...config, officialScope: officialSyncScope(config.ownerAccountId, route) }
        : config;
    },
  };
}

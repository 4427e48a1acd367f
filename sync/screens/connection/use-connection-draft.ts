import { useState } from 'react';
import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SignedInAccount } from '#core/account/official-account-record.ts';
import { createDefaultCloudSyncConfig } from '#core/cloud-sync/cloud-sync-defaults.ts';
import type { SyncPlaceSettings } from '#core/cloud-sync/sync-places.ts';
import { localOwnerId } from '#sync/access/sync-owner.ts';
import { officialSyncScope } from '#sync/access/sync-region.ts';
import type { SyncRegionSelection } from '#sync/engine/configuration.ts';
import { type Form, type FormState, useForm } from '#ui/form/use-form.ts';
import type { DraftProps } from './draft.ts';
import { firstProvider } from './provider-field.tsx';
import { type SyncRegion, useSyncRegion } from './use-sync-region.ts';
import { validateCloudSyncConfig } from './validate-cloud-sync-config.ts';

export interface ConnectionDraft extends DraftProps {
  form: FormState & Pick<Form<object>, 'keepUntilStored'>;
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

/** What the user enters: all else may have changed when he comes back to it. */
const entered = (config: CloudSyncConfig) => {
  const { provider, autoSyncEnabled, autoSyncIntervalSeconds } = config;
  const { github, git, webdav, s3, icloud, localFolder, ftp, sftp } = config;
  const places = { github, git, webdav, s3, icloud, localFolder, ftp, sftp } satisfies SyncPlaceSettings;
  return { provider, autoSyncEnabled, autoSyncIntervalSeconds, ...places };
};

/** A connection while it is edited. It begins with `stored`, or anew. */
export function useConnectionDraft(
  account: SignedInAccount | null,
  stored?: CloudSyncConfig,
): ConnectionDraft {
  const [first] = useState<CloudSyncConfig>(
    () => stored ?? { ...createDefaultCloudSyncConfig(localOwnerId, ''), provider: firstProvider() },
  );
  const form = useForm(() => entered(first), { part: stored ? 'edit' : 'setup' });
  const draft = { ...first, ...form.draft };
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
    setDraft: (change) => form.setDraft((now) => entered(change({ ...first, ...now }))),
    form,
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

// All that screens can have done about sync. What a function returns is sent: never a snapshot, and a secret only to edit it.

import type { HostKey } from '#contract/ssh/session.ts';
import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { getCloudSyncConfig, getRememberedSyncPassphrase } from '#core/cloud-sync/cloud-sync-config-store.ts';
import { recordSyncDiagnostic } from '#core/cloud-sync/sync-diagnostics.ts';
import { withoutSecrets } from '#core/cloud-sync/sync-places.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { saveKnownHost } from '#core/hosts/known-host-store.ts';
import * as automatic from './engine/automatic-sync.ts';
import * as passphrases from './engine/change-passphrase.ts';
import { withoutContent } from './engine/cloud-sync-status.ts';
import * as configuration from './engine/configuration.ts';
import type { SyncReconcileResult } from './engine/reconcile.ts';
import * as conflicts from './engine/resolve-conflicts.ts';
import * as saving from './engine/save-configuration.ts';
import {
  clearCloudSyncSessionPassphrase,
  getCloudSyncSessionPassphrase,
} from './engine/session-passphrase.ts';
import * as transfers from './engine/transfers.ts';
import type { SyncResolutions } from './remote/sync-rules.ts';
import { syncPause } from './schedule/sync-pause.ts';
import { mendedRecords } from './snapshot/mended-records.ts';

export { isCloudSyncConfigured } from '#core/cloud-sync/cloud-sync-config-store.ts';
export { fetchSyncRegion } from './access/official-sync-route.ts';
export { testCloudSyncConfig } from './engine/configuration.ts';
export { countLostSecrets, giveUpLostSecrets, postponeLostSecrets } from './engine/lost-secrets.ts';
export { unlockWithRemembered } from './engine/session-passphrase.ts';
export { lockCloudSync } from './engine/transfers.ts';

type Done = Pick<SyncReconcileResult, 'action'>;

/** Null when sync isn't configured. */
export async function getSyncConfiguration(): Promise<CloudSyncConfig | null> {
  const config = await getCloudSyncConfig();
  return config && withoutSecrets(config);
}

/** With the secrets of its place, for the form that shows them. */
export async function getSyncConfigurationToEdit(): Promise<CloudSyncConfig | null> {
  const config = await getCloudSyncConfig();
  if (!config) return null;
  const { lastSyncData, lastSyncLineage, passphraseCheck, ...edited } = config;
  return edited;
}

export const isSyncPassphraseRemembered = async (): Promise<boolean> =>
  (await getRememberedSyncPassphrase()) !== null;

/** The user has been told. */
export const forgetMendedRecords = async (): Promise<void> => mendedRecords.set([]);

export const forgetSessionPassphrase = async (): Promise<void> => clearCloudSyncSessionPassphrase();

export async function inspectCloudSync(force: boolean): Promise<void> {
  await automatic.inspectCloudSync(force);
}

export const reconcileCloudSync = async (): Promise<Done> =>
  done(await automatic.reconcileCloudSync(getCloudSyncSessionPassphrase()));

export const unlockCloudSync = async (passphrase: string, remember: boolean): Promise<Done> =>
  done(await transfers.unlockCloudSync(passphrase, remember));

/** Resolves to whether there was something to download. */
export const downloadCloudSync = async (expectedSignature?: string | null): Promise<boolean> =>
  (await transfers.downloadCloudSync(getCloudSyncSessionPassphrase(), expectedSignature)).data !== undefined;

export async function uploadCloudSync(expectedSignature?: string | null): Promise<void> {
  await transfers.uploadCloudSync(getCloudSyncSessionPassphrase(), true, expectedSignature);
}

export async function resolveCloudSyncConflicts(token: string, resolutions: SyncResolutions): Promise<void> {
  await conflicts.resolveCloudSyncConflicts(getCloudSyncSessionPassphrase(), token, resolutions);
}

export async function changeCloudSyncPassphrase(
  current: string,
  next: string,
  remember: boolean,
): Promise<void> {
  await passphrases.changeCloudSyncPassphrase(current, next, remember);
}

export async function resetCloudSyncPassphrase(next: string, remember: boolean): Promise<void> {
  await passphrases.resetCloudSyncPassphrase(next, remember);
}

/** The user trusts the key of a `SyncServerKeyError`, also for terminals. What failed can be tried again then. */
export async function acceptSyncServerKey(key: HostKey): Promise<void> {
  await saveKnownHost(key);
  syncPause.set(null);
}

export async function setCloudSyncAutomatic(isOn: boolean): Promise<void> {
  await configuration.setCloudSyncAutomatic(isOn);
}

/** Resolves to why this device could not forget all about it, or null. */
export async function removeCloudSyncConfiguration(): Promise<string | null> {
  const failure = await configuration.removeCloudSyncConfiguration();
  return failure ? translateError(failure) : null;
}

/** What the user has to know before he saves it for the first time. */
export async function prepareCloudSyncSetup(
  config: CloudSyncConfig,
): Promise<{ remote: SyncEnvelope | null; localHasData: boolean }> {
  const { remote, localHasData } = await configuration.prepareCloudSyncSetup(config);
  return { remote: remote && withoutContent(remote), localHasData };
}

/** An empty password stands for the one of this run. */
export async function saveSyncConfiguration(request: saving.SyncConfigurationRequest): Promise<Done> {
  const passphrase = request.passphrase || getCloudSyncSessionPassphrase();
  try {
    return done(await saving.saveSyncConfiguration({ ...request, passphrase }));
  } catch (error) {
    const { provider, ownerAccountId, ownerAccountMail } = request.config;
    recordSyncDiagnostic('save-configuration', error, {
      provider,
      action: request.action ?? 'reconcile',
      ownerIdPresent: ownerAccountId !== '',
      ownerMailPresent: ownerAccountMail !== '',
    });
    throw error;
  }
}

export async function confirmOfficialSyncRegion(selection: configuration.SyncRegionSelection): Promise<void> {
  await configuration.confirmOfficialSyncRegion(selection);
}

const done = ({ action }: Done): Done => ({ action });

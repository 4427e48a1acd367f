import type { SyncAssetPlan, SyncPast } from '#contract/ssh/sync.ts';
import type { Decision } from '#contract/ssh/sync-config.ts';
import type { SyncAssetLogo, SyncConflictItem, SyncData } from '#contract/ssh/sync-data.ts';
import type { VelmoraSSHModule } from '#contract/velmora-ssh.ts';
import { AppError } from '#core/errors/app-error.ts';
import { platform } from '#platform/platform.ts';

export type SyncResolutions = Record<string, 'local' | 'remote'>;

export async function mergeWithSyncSDK(
  past: SyncPast,
  local: SyncData,
  remote: SyncData,
  resolutions: SyncResolutions = {},
): Promise<{ data?: SyncData; decided?: Omit<Decision, 'id'>[]; conflicts?: SyncConflictItem[] }> {
  return requireRules().mergeSyncSnapshots(asWritten(past), asWritten(local), asWritten(remote), resolutions);
}

export async function planSyncAssetUploads(
  current: SyncAssetLogo[],
  previous: SyncAssetLogo[],
  passphrase: string,
): Promise<SyncAssetPlan> {
  if (current.length === 0) return { assets: [], uploadKeys: [] };
  return requireRules().planSyncAssetUploads(current, previous, passphrase);
}

/** Rejects when the content isn't the picture that the record describes. */
export async function validateSyncAssetLogo(logo: SyncAssetLogo, contentBase64: string): Promise<void> {
  const engine = requireRules();
  if (!engine.validateSyncAssetLogo) throw new AppError('errors:sync.assetValidationMissing');
  await engine.validateSyncAssetLogo(logo, contentBase64);
}

/** As a snapshot tells it: a field that is undefined is missing there, and would count as a difference. */
const asWritten = <Data>(data: Data): Data => JSON.parse(JSON.stringify(data));

function requireRules(): VelmoraSSHModule {
  const engine = platform().modules.find('VelmoraSSH');
  if (!engine?.mergeSyncSnapshots) throw new AppError('errors:sync.sdkMissing');
  return engine;
}

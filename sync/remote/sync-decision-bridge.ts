import type { SyncAssetPlan, SyncPast } from '#contract/ssh/sync.ts';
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
): Promise<{ data?: SyncData; conflicts?: SyncConflictItem[] }> {
  const answer = await requireRules().mergeSyncSnapshots(
    JSON.stringify(past),
    JSON.stringify(local),
    JSON.stringify(remote),
    JSON.stringify(resolutions),
  );
  return JSON.parse(answer);
}

export async function planSyncAssetUploads(
  current: SyncAssetLogo[],
  previous: SyncAssetLogo[],
  passphrase: string,
): Promise<SyncAssetPlan> {
  if (current.length === 0) return { assets: [], uploadKeys: [] };
  const answer = await requireRules().planSyncAssetUploads(
    JSON.stringify(current),
    JSON.stringify(previous),
    passphrase,
  );
  return JSON.parse(answer);
}

/** Rejects when the content isn't the picture that the record describes. */
export async function validateSyncAssetLogo(logo: SyncAssetLogo, contentBase64: string): Promise<void> {
  const engine = requireRules();
  if (!engine.validateSyncAssetLogo) throw new AppError('errors:sync.assetValidationMissing');
  await engine.validateSyncAssetLogo(JSON.stringify(logo), contentBase64);
}

function requireRules(): VelmoraSSHModule {
  const engine = platform().modules.find('VelmoraSSH');
  if (!engine?.mergeSyncSnapshots) throw new AppError('errors:sync.sdkMissing');
  return engine;
}

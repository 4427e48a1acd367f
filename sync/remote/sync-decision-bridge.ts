import type { SyncAssetPlan } from '#contract/ssh/sync.ts';
import type { SyncAssetLogo, SyncConflictItem, SyncData } from '#contract/ssh/sync-data.ts';
import type { VelmoraSSHModule } from '#contract/velmora-ssh.ts';
import { AppError } from '#core/errors/app-error.ts';
import { platform } from '#platform/platform.ts';

export type SyncResolutions = Record<string, 'local' | 'remote'>;

/** `SyncPast`, as decrypted texts. */
export interface PastTexts {
  snapshots: string[];
  origin?: string | undefined;
}

/** The past, which both sides come from, and the remote side are decrypted snapshots. */
export async function mergeWithSyncSDK(
  { snapshots, origin }: PastTexts,
  local: SyncData,
  remote: string,
  resolutions: SyncResolutions = {},
): Promise<{ data?: SyncData; conflicts?: SyncConflictItem[] }> {
  const answer = await requireRules().mergeSyncSnapshots(
    `{"snapshots":[${snapshots.join()}]${origin ? `,"origin":${origin}` : ''}}`,
    JSON.stringify(local),
    remote,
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

import { failureWords } from '#contract/failure.ts';
import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncData, SyncEnvelope } from '#contract/ssh/sync-data.ts';
import {
  forgetSyncPassphrase,
  getRememberedSyncPassphrase,
} from '#core/cloud-sync/cloud-sync-config-store.ts';
import { getKeptBase, keepBase } from '#core/cloud-sync/sync-journal.ts';
import { AppError } from '#core/errors/app-error.ts';
import { rawErrorMessage } from '#core/errors/error-fields.ts';
import { decryptSyncPayload } from '#sync/remote/sync-crypto.ts';
import { parseSyncData } from '#sync/snapshot/sync-data-format.ts';
import { clearCloudSyncSessionPassphrase, getCloudSyncSessionPassphrase } from './session-passphrase.ts';

export interface OpenedSnapshot {
  /** As it was encrypted. */
  text: string;
  data: SyncData;
}

export const isWrongPassphrase = (error: unknown): boolean =>
  error instanceof AppError &&
  ['errors:sync.passwordIncorrect', 'errors:sync.passwordChanged'].includes(error.translationKey);

/** A password that no longer fits was changed on another device: sync locks itself, and the user is asked for the new one. */
export async function openRemote(
  config: CloudSyncConfig,
  envelope: SyncEnvelope,
  passphrase: string,
): Promise<OpenedSnapshot> {
  try {
    const text = await decryptSyncPayload(passphrase, envelope.data);
    return { text, data: parseSyncData(text) };
  } catch (error) {
    if (!rawErrorMessage(error).includes(failureWords.syncPasswordWrong)) throw error;
    const wasRight = await giveUpPassphrase(config, passphrase);
    throw new AppError(wasRight ? 'errors:sync.passwordChanged' : 'errors:sync.passwordIncorrect');
  }
}

/** The snapshot of the last sync. Null when there is none, or none that this password opens. */
export async function openBase(config: CloudSyncConfig, passphrase: string): Promise<string | null> {
  if (!config.lastSyncData) return null;
  try {
    return await decryptSyncPayload(passphrase, config.lastSyncData);
  } catch {
    const kept = await getKeptBase().catch(() => null);
    return kept && kept.signature === config.lastRemoteSignature ? kept.data : null;
  }
}

/** Resolves to whether it was right at the last sync. */
async function giveUpPassphrase(config: CloudSyncConfig, passphrase: string): Promise<boolean> {
  // It still opens what was synced last. Without that, changes of both sides could not be merged any more.
  const data =
    config.lastSyncData && (await decryptSyncPayload(passphrase, config.lastSyncData).catch(() => ''));
  if (data) await keepBase({ signature: config.lastRemoteSignature ?? '', data });
  if (getCloudSyncSessionPassphrase() === passphrase) clearCloudSyncSessionPassphrase();
  if ((await getRememberedSyncPassphrase()) === passphrase) await forgetSyncPassphrase();
  return Boolean(data);
}

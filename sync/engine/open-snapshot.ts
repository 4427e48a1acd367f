import { failureWords } from '#contract/failure.ts';
import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncData, SyncEnvelope } from '#contract/ssh/sync-data.ts';
import {
  getRememberedSyncPassphrase,
  rememberSyncPassphrase,
  updateCloudSyncConfig,
} from '#core/cloud-sync/cloud-sync-config-store.ts';
import {
  listKeptSnapshots,
  readClearSnapshot,
  readKeptSnapshot,
  sealClearSnapshot,
} from '#core/cloud-sync/kept-snapshots.ts';
import { requireSoundRecords } from '#core/database/sound-records.ts';
import { AppError } from '#core/errors/app-error.ts';
import { rawErrorMessage } from '#core/errors/error-fields.ts';
import { decryptSyncPayload } from '#sync/remote/sync-crypto.ts';
import { parseSyncData } from '#sync/snapshot/sync-data-format.ts';
import { lineageHere } from './lineage.ts';
import { clearCloudSyncSessionPassphrase, getCloudSyncSessionPassphrase } from './session-passphrase.ts';

export interface OpenedSnapshot {
  /** The decrypted text, unchanged. */
  text: string;
  data: SyncData;
}

/**
 * Where a password no longer fits, it was changed, the place went back to before that, or another library lies there: sync
 * locks itself, and the user learns who has written it.
 */
export async function openRemote(
  config: CloudSyncConfig,
  envelope: SyncEnvelope,
  passphrase: string,
): Promise<OpenedSnapshot> {
  try {
    const text = await decryptSyncPayload(passphrase, envelope.data);
    const data = parseSyncData(text);
    requireSoundRecords(data);
    return { text, data };
  } catch (error) {
    if (!rawErrorMessage(error).includes(failureWords.syncPasswordWrong)) throw error;
    const wasRight = await giveUpPassphrase(config, passphrase);
    // Who has been told of the change, and enters the old one all the same, has to see that it is wrong.
    const isNews = wasRight && config.lastSyncVersion > 0 && config.passphraseCheck !== '';
    if (!isNews) throw new AppError('errors:sync.passwordIncorrect');
    // Whoever looks at the place later, after a new start too, has to learn it again.
    await updateCloudSyncConfig((current) => ({ ...current, passphraseCheck: '' }));
    throw passphraseChanged(envelope);
  }
}

export const passphraseChanged = ({ device }: SyncEnvelope): AppError =>
  new AppError('errors:sync.passwordChanged', { device });

/** A snapshot of the past, in clear text. Null when there is none, or nothing that opens it. */
export async function openKept(
  id: string,
  known: string | undefined,
  passphrase: string,
): Promise<string | null> {
  const data = known ?? (await readKeptSnapshot(id));
  if (!data) return null;
  return decryptSyncPayload(passphrase, data).catch(() => readClearSnapshot(id).catch(() => null));
}

/** The snapshot that this device synced last, as it was: none, or one. */
export async function lastSynced(config: CloudSyncConfig, passphrase: string): Promise<SyncData[]> {
  const last = await lineageHere(config);
  const text = last && (await openKept(last.id, config.lastSyncData, passphrase));
  return text ? [parseSyncData(text)] : [];
}

/**
 * Keeps former snapshots in a form that the next password needn't open. Resolves to whether this one was right at the last
 * sync.
 */
export async function keepReadable(config: CloudSyncConfig, passphrase: string): Promise<boolean> {
  const wasRight = await keepLastReadable(config, passphrase);
  const last = await lineageHere(config);
  for (const { id } of await listKeptSnapshots()) {
    if (id !== last?.id) await keepClear(id, await readKeptSnapshot(id), passphrase);
  }
  return wasRight;
}

export async function keepLastReadable(config: CloudSyncConfig, passphrase: string): Promise<boolean> {
  const last = await lineageHere(config);
  return last !== null && keepClear(last.id, config.lastSyncData, passphrase);
}

async function keepClear(id: string, data: string | null | undefined, passphrase: string): Promise<boolean> {
  const text = data ? await decryptSyncPayload(passphrase, data).catch(() => null) : null;
  if (text !== null) await sealClearSnapshot(id, text);
  return text !== null;
}

async function giveUpPassphrase(config: CloudSyncConfig, passphrase: string): Promise<boolean> {
  const wasRight = await keepReadable(config, passphrase);
  if (getCloudSyncSessionPassphrase() === passphrase) clearCloudSyncSessionPassphrase();
  // Its user will want the next one remembered, too.
  if ((await getRememberedSyncPassphrase()) === passphrase) await rememberSyncPassphrase('');
  return wasRight;
}

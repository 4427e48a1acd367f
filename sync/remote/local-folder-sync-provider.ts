import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { AppError } from '#core/errors/app-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import {
  combineEnvelope,
  envelopeMeta,
  envelopeSignature,
  parseEnvelopePayload,
  serializeEnvelopePayload,
  syncMetaObjectKey,
} from './sync-envelope-format.ts';
import { ProviderVersionConflictError, type SyncProvider } from './sync-provider.ts';
import { syncObjectPath } from './sync-target.ts';

/** In bytes, as in other places. Another program may have put anything there. */
const largestFile = 32 * 1024 * 1024;

/** A folder that the user has picked, on this machine or kept in step by another program. */
export const localFolderSyncProvider: SyncProvider = {
  async test({ localFolder: { root } }) {
    const folder = root
      ? await platform()
          .files.inspect(root)
          .catch(() => null)
      : null;
    if (!folder?.isDirectory) throw new AppError('errors:sync.folderUnavailable');
  },

  async download(config) {
    const data = await readText(config, '');
    if (!data) return null;
    const { version } = parseEnvelopePayload(data);
    const isWhole = typeof version === 'number' && version > 0;
    return combineEnvelope(data, isWhole ? null : await readText(config, syncMetaObjectKey));
  },

  async upload(config, envelope, baseline) {
    // Nothing here compares as it writes. A look just before leaves the least time for another device.
    if (baseline) {
      const now = await localFolderSyncProvider.download(config);
      if (signatureOf(now) !== signatureOf(baseline.envelope)) throw new ProviderVersionConflictError();
    } else await localFolderSyncProvider.test(config);
    await platform().files.writeText(fileOf(config, ''), serializeEnvelopePayload(envelope));
    await writeMeta(config, envelope).catch((error) => {
      // The data file holds all of it.
      console.warn('[cloud-sync] metadata cache write failed', error);
    });
    return null;
  },

  async readObject(config, key) {
    const file = fileOf(config, key);
    const found = await platform().files.inspect(file);
    if (!found || found.size > largestFile) return null;
    const bytes = await platform().files.readBytes(file);
    return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
  },

  async writeObject(config, key, contentBase64) {
    const bytes = Uint8Array.from(atob(contentBase64), (char) => char.charCodeAt(0));
    await platform().files.writeBytes(fileOf(config, key), bytes);
  },
};

export type PickedSyncDirectory = CloudSyncConfig['localFolder'];

/** Rejects as cancelled when the user picks none. */
export async function pickLocalSyncDirectory(currentRoot?: string): Promise<PickedSyncDirectory> {
  const { uri, name } = await platform().pickers.pickDirectory(currentRoot || undefined);
  return { root: uri, directoryId: '', displayName: name || i18n.t('errors:sync.folderSelected') };
}

const signatureOf = (envelope: SyncEnvelope | null) => envelope && envelopeSignature(envelope);

/** Missing folders are made, so a missing root would look like an empty one. */
async function readText(config: CloudSyncConfig, key: string): Promise<string | null> {
  const file = fileOf(config, key);
  const found = await platform().files.inspect(file);
  if (found && found.size > largestFile) throw new AppError('errors:sync.invalidEnvelope');
  if (found) return platform().files.readText(file);
  await localFolderSyncProvider.test(config);
  return null;
}

const writeMeta = (config: CloudSyncConfig, envelope: SyncEnvelope): Promise<void> =>
  platform().files.writeText(fileOf(config, syncMetaObjectKey), JSON.stringify(envelopeMeta(envelope)));

function fileOf({ localFolder: { root } }: CloudSyncConfig, key: string): string {
  if (!root) throw new AppError('errors:sync.folderRequired');
  const parts = syncObjectPath('', key, 'relative').split('/');
  return [root.replace(/\/+$/, ''), ...parts.map(encodeURIComponent)].join('/');
}

import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';

/** Rejects as cancelled when the user picks none. */
export async function pickLocalSyncDirectory(currentRoot?: string): Promise<CloudSyncConfig['localFolder']> {
  const { uri, name } = await platform().pickers.pickDirectory(currentRoot || undefined);
  return { root: uri, directoryId: '', displayName: name || i18n.t('errors:sync.folderSelected') };
}

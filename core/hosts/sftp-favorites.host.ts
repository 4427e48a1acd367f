import { setJSONValue } from '#core/database/json-values.ts';
import { requireSoundRecord } from '#core/database/sound-records.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { localDataMutation, notSynced } from '#core/local-data/local-data-mutation.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import {
  keepSFTPFavorites,
  readSFTPFavorites,
  type SFTPFavoritePath,
  type SFTPFavoriteScope,
  sftpFavoritePathsKey,
} from './sftp-favorite-records.ts';

/** The oldest first; without a scope those of all targets. */
export async function listSFTPFavoritePaths(scope?: SFTPFavoriteScope): Promise<SFTPFavoritePath[]> {
  const favorites = await readSFTPFavorites(await openVelmoraDatabase());
  return scope ? favorites.filter((favorite) => favorite.scope === scope) : favorites;
}

/** Marks a folder, or gives a marked one another label. Null for an empty path. */
export const saveSFTPFavoritePath = localDataMutation(
  async (handle, scope: SFTPFavoriteScope, path: string, label: string = '') => {
    const wanted = path.trim();
    if (!wanted) return notSynced<SFTPFavoritePath | null>(null);
    const favorites = await readSFTPFavorites(handle);
    const stored = favorites.find((favorite) => favorite.scope === scope && favorite.path === wanted);
    if (stored && !label.trim()) return notSynced<SFTPFavoritePath | null>(stored);
    const now = Date.now();
    const saved: SFTPFavoritePath = {
      id: stored?.id ?? createVelmoraId(),
      scope,
      path: wanted,
      label: label.trim() || wanted.split('/').findLast(Boolean) || wanted,
      createdAt: stored?.createdAt ?? now,
      updatedAt: now,
    };
    requireSoundRecord(saved);
    const others = favorites.map((favorite) => (favorite === stored ? saved : favorite));
    await setJSONValue(handle, sftpFavoritePathsKey, stored ? others : [...favorites, saved]);
    return saved;
  },
);

export const deleteSFTPFavoritePath = localDataMutation(
  (handle, id: string): Promise<void> => keepSFTPFavorites(handle, (favorite) => favorite.id !== id),
);

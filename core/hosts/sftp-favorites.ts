import type { DatabaseHandle } from '#contract/platform/database.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { markCloudSyncLocalDirty } from '#core/local-data/local-change-events.ts';
import { localDataMutation } from '#core/local-data/local-data-queue.ts';
import { createVelmoraId } from '#core/velmora-id.ts';

export const sftpFavoritePathsKey = 'sftp_favorite_paths';

/** The target it belongs to; the second form names a bastion's profile and asset. */
export type SFTPFavoriteScope = `host:${string}` | `zorvane:${string}/${string}`;

/** A remote folder that the user has marked. */
export interface SFTPFavoritePath {
  id: string;
  scope: SFTPFavoriteScope;
  path: string;
  label: string;
  createdAt: number;
  updatedAt: number;
}

/** The oldest first; without a scope those of all targets. */
export async function listSFTPFavoritePaths(scope?: SFTPFavoriteScope): Promise<SFTPFavoritePath[]> {
  const favorites = await readFavorites(await openVelmoraDatabase());
  return scope ? favorites.filter((favorite) => favorite.scope === scope) : favorites;
}

/** Marks a folder, or gives a marked one another label. Null for an empty path. */
export const saveSFTPFavoritePath = localDataMutation(
  async (scope: SFTPFavoriteScope, path: string, label: string = ''): Promise<SFTPFavoritePath | null> => {
    const database = await openVelmoraDatabase();
    const wanted = path.trim();
    if (!wanted) return null;
    const favorites = await readFavorites(database);
    const stored = favorites.find((favorite) => favorite.scope === scope && favorite.path === wanted);
    if (stored && !label.trim()) return stored;
    const now = Date.now();
    const saved: SFTPFavoritePath = {
      id: stored?.id ?? createVelmoraId(),
      scope,
      path: wanted,
      label: label.trim() || wanted.split('/').findLast(Boolean) || wanted,
      createdAt: stored?.createdAt ?? now,
      updatedAt: now,
    };
    const others = favorites.map((favorite) => (favorite === stored ? saved : favorite));
    await setJSONValue(database, sftpFavoritePathsKey, stored ? others : [...favorites, saved]);
    await markCloudSyncLocalDirty();
    return saved;
  },
);

export const deleteSFTPFavoritePath = localDataMutation(async (id: string): Promise<void> => {
  await keepSFTPFavorites(await openVelmoraDatabase(), (favorite) => favorite.id !== id);
  await markCloudSyncLocalDirty();
});

export const deleteSFTPFavoritesOf = (handle: DatabaseHandle, scope: SFTPFavoriteScope): Promise<void> =>
  keepSFTPFavorites(handle, (favorite) => favorite.scope !== scope);

async function keepSFTPFavorites(
  handle: DatabaseHandle,
  isKept: (favorite: SFTPFavoritePath) => boolean,
): Promise<void> {
  const favorites = await readFavorites(handle);
  const kept = favorites.filter(isKept);
  if (kept.length < favorites.length) await setJSONValue(handle, sftpFavoritePathsKey, kept);
}

async function readFavorites(handle: DatabaseHandle): Promise<SFTPFavoritePath[]> {
  const favorites = await getJSONValue<SFTPFavoritePath[]>(handle, sftpFavoritePathsKey, []);
  return favorites.toSorted((first, second) => first.createdAt - second.createdAt);
}

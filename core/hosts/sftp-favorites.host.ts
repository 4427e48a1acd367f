import type { DatabaseHandle } from '#contract/platform/database.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { localDataMutation, notSynced } from '#core/local-data/local-data-mutation.ts';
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
  async (handle, scope: SFTPFavoriteScope, path: string, label: string = '') => {
    const wanted = path.trim();
    if (!wanted) return notSynced<SFTPFavoritePath | null>(null);
    const favorites = await readFavorites(handle);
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
    const others = favorites.map((favorite) => (favorite === stored ? saved : favorite));
    await setJSONValue(handle, sftpFavoritePathsKey, stored ? others : [...favorites, saved]);
    return saved;
  },
);

export const deleteSFTPFavoritePath = localDataMutation(
  (handle, id: string): Promise<void> => keepSFTPFavorites(handle, (favorite) => favorite.id !== id),
);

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

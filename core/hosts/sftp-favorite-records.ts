import type { DatabaseHandle } from '#contract/platform/database.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';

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

export const deleteSFTPFavoritesOf = (handle: DatabaseHandle, scope: SFTPFavoriteScope): Promise<void> =>
  keepSFTPFavorites(handle, (favorite) => favorite.scope !== scope);

export async function keepSFTPFavorites(
  handle: DatabaseHandle,
  isKept: (favorite: SFTPFavoritePath) => boolean,
): Promise<void> {
  const favorites = await readSFTPFavorites(handle);
  const kept = favorites.filter(isKept);
  if (kept.length < favorites.length) await setJSONValue(handle, sftpFavoritePathsKey, kept);
}

export async function readSFTPFavorites(handle: DatabaseHandle): Promise<SFTPFavoritePath[]> {
  const favorites = await getJSONValue<SFTPFavoritePath[]>(handle, sftpFavoritePathsKey, []);
  return favorites.toSorted((first, second) => first.createdAt - second.createdAt);
}

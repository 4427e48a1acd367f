import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import {
  defaultPlaceSettings,
  fieldsOf,
  placeOfProvider,
  type SyncFolderKind,
} from '#core/cloud-sync/sync-places.ts';
import { AppError } from '#core/errors/app-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import { sha256 } from './sha256.ts';

/** "" is the root. */
const normalizeRelativeSyncDirectory = (directory: string): string =>
  cleanPath(directory, 'errors:sync.syncPath');

/** "/" is the root. */
const normalizeRemoteSyncDirectory = (directory: string): string =>
  `/${cleanPath(directory, 'errors:sync.syncPath')}`;

/** To S3 a slash in front is a part of the name. */
export function normalizeS3SyncDirectory(prefix: string): string {
  const path = cleanPath(prefix, 'errors:sync.objectPrefix');
  return /^[/\\]/.test(prefix.trim()) ? `/${path}` : path;
}

const normalizeFolder: Record<SyncFolderKind, (directory: string) => string> = {
  relative: normalizeRelativeSyncDirectory,
  remote: normalizeRemoteSyncDirectory,
  s3: normalizeS3SyncDirectory,
};

export function normalizeCloudSyncLocation(config: CloudSyncConfig): CloudSyncConfig {
  const place = placeOfProvider(config.provider);
  if (!place) return config;
  const settings: Record<string, unknown> = { ...config[place] };
  for (const [field, role] of fieldsOf(place)) {
    if (role.is === 'folder') settings[field] = normalizeFolder[role.kind](String(settings[field]));
  }
  return { ...config, [place]: settings };
}

/** Whether both lead to the same snapshot. How they get there may differ. */
export function hasSameSyncTarget(first: CloudSyncConfig, second: CloudSyncConfig): boolean {
  return first.provider === second.provider && isSameList(targetOf(first), targetOf(second));
}

/** Tells a place that is no longer in use, without its address. */
export const syncTargetId = (config: CloudSyncConfig): Promise<string> =>
  sha256(JSON.stringify([config.provider, ...targetOf(config)]));

/** The settings and secrets of places that are not in use aren't kept. */
export function retainOnlyActiveProvider(config: CloudSyncConfig): CloudSyncConfig {
  const place = placeOfProvider(config.provider);
  return { ...config, ...defaultPlaceSettings(), ...(place && { [place]: config[place] }) };
}

/** The fields that decide, the directory last: it is read only when the others are the same. */
function* targetOf(config: CloudSyncConfig): Generator<unknown> {
  const place = placeOfProvider(config.provider);
  if (!place) return yield config.officialScope;
  const settings = config[place] as unknown as Record<string, unknown>;
  const fields = fieldsOf(place);
  for (const [field, { is }] of fields) {
    if (is === 'identity') yield settings[field];
    if (is === 'address') yield String(settings[field]).trim();
  }
  for (const [field, role] of fields) {
    if (role.is === 'folder') yield normalizeFolder[role.kind](String(settings[field]));
  }
}

function isSameList(first: Generator<unknown>, second: Generator<unknown>): boolean {
  for (;;) {
    const [one, other] = [first.next(), second.next()];
    if (one.done || other.done) return Boolean(one.done && other.done);
    if (one.value !== other.value) return false;
  }
}

function cleanPath(path: string, label: TextKey): string {
  const parts = path.trim().replaceAll('\\', '/').split('/');
  if (parts.includes('..')) throw new AppError('errors:sync.parentSegment', { label: i18n.t(label) });
  return parts.filter((part) => part !== '' && part !== '.').join('/');
}

import { isPlainRecord } from '#contract/plain-record.ts';
import type { SyncData } from '#contract/ssh/sync-data.ts';
import { AppError } from '#core/errors/app-error.ts';

/** Later versions have the same lists, but no clients to consider that know no separate proxies. */
const knownVersions: unknown[] = ['1', '2'];

/** Their records have an id and a time. */
export const recordLists = [
  'hosts',
  'credentials',
  'networkProxies',
  'snippets',
  'snippetGroups',
  'portForwards',
  'terminalThemes',
] as const;

const requiredLists = [
  'hosts',
  'credentials',
  'hostGroups',
  'snippets',
  'snippetGroups',
  'portForwards',
] as const;
const optionalLists = ['networkProxies', 'terminalThemes', 'sftpFavoritePaths', 'assetLogos'] as const;

/** Of decrypted text. What this version doesn't know stays in there. */
export function parseSyncData(text: string): SyncData & Required<Pick<SyncData, 'assetLogos'>> {
  const data = parseJSON(text);
  if (!isPlainRecord(data)) throw new AppError('errors:sync.invalidData');
  requireKnownVersion(data.version);
  const lists = data.version === '2' ? ['networkProxies', ...requiredLists] : requiredLists;
  for (const key of lists) requireList(data[key], key);
  if (!isListOrMissing(data.terminalThemes)) throw new AppError('errors:sync.invalidThemes');
  if (data.sftpFavoritePaths !== undefined) requireList(data.sftpFavoritePaths, 'sftpFavoritePaths');
  if (data.settings !== undefined && data.settings !== null && !isPlainRecord(data.settings)) {
    throw new AppError('errors:sync.invalidSettings');
  }
  if (!isListOrMissing(data.assetLogos)) throw new AppError('errors:sync.invalidLogos');
  return { ...(data as unknown as SyncData), assetLogos: (data.assetLogos ?? []) as never };
}

export function requireKnownVersion(version: unknown): void {
  if (!knownVersions.includes(version)) throw new AppError('networkProxies:upgrade');
}

/** Settings don't count: every device has some. */
export const isSyncDataEmpty = (data: SyncData): boolean =>
  [...requiredLists, ...optionalLists].every((key) => !data[key]?.length);

/** The parser's own message would quote the library. */
function parseJSON(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

function requireList(value: unknown, key: string): void {
  if (!Array.isArray(value)) throw new AppError('errors:sync.invalidArray', { key });
}

const isListOrMissing = (value: unknown): boolean => value === undefined || Array.isArray(value);

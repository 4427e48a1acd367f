import type { SyncData, SyncKind } from '#contract/ssh/sync-data.ts';
import { AppError } from '#core/errors/app-error.ts';
import { asPlainRecord, isPlainRecord } from '#core/plain-record.ts';

const texts = `id name username address remark customId groupId hostId credentialId proxyId protocol type
  authType authMode connectMode encoding backspaceMode keyType detectedOS startupCommand otpPrompt sftpDefaultDirectory
  proxyType proxyAddress proxyUsername listenHost remoteHost proxyProtocol assetName assetDescription scope path label
  objectKey sha256`.split(/\s+/);
const lists = ['jumpHostIds', 'hostIds', 'hostGroupIds'];
const numbers =
  `port proxyPort localPort remotePort order orderIndex connectTimeout createdAt updatedAt`.split(' ');

/** Every record has these. Of all others some clients write null, or nothing, where there is nothing. */
const needed: Partial<Record<SyncKind, string[]>> = {
  hosts: ['id', 'name', 'address', 'port'],
  credentials: ['id', 'name', 'username', 'authType'],
  networkProxies: ['id', 'name', 'type', 'address', 'port'],
  snippets: ['id', 'name', 'content'],
  snippetGroups: ['id', 'name'],
  portForwards: ['id', 'name', 'type', 'hostId'],
  terminalThemes: ['id'],
  sftpFavoritePaths: ['scope', 'path'],
  assetLogos: ['name'],
};

/** In characters. A page that lays out more of a name or remark stands still. */
const longestText = 100_000;
/** May be of any length: scripts, pictures and keys. */
const longTexts = `content logo password privateKey passphrase otpSecret proxyPassword`.split(' ');

const isText = (value: unknown): boolean => typeof value === 'string' && value.length <= longestText;

/** Each means the same in all records. Any other field may hold anything: screens don't rely on it. */
const readers = new Map<string, (value: unknown) => boolean>([
  ...texts.map((name) => [name, isText] as const),
  ...longTexts.map((name) => [name, (value: unknown) => typeof value === 'string'] as const),
  ...lists.map((name) => [name, (value: unknown) => Array.isArray(value) && value.every(isText)] as const),
  ['environment', (value) => isPlainRecord(value) && Object.values(value).every(isText)],
  // Some clients write them as texts.
  ...numbers.map((name) => [name, (value: unknown) => typeof value !== 'object'] as const),
]);

/** Nobody makes more levels by hand. */
const deepestGroup = 100;

/**
 * Throws where a record holds what the screens can't show. Once it were stored, the list of hosts would fail at each
 * start. So no device takes such a library, and none may send it.
 */
export function requireSoundRecords(data: SyncData): void {
  const { version, exportedAt, settings, descent, hostGroups, ...others } = data;
  if (!areSoundGroups(hostGroups)) throw new AppError('errors:sync.invalidArray', { key: 'hostGroups' });
  for (const [key, records] of Object.entries(others)) {
    const isWhole = (record: unknown) =>
      isSound(record) && (needed[key as SyncKind] ?? []).every((name) => record[name] != null);
    const unsound = Array.isArray(records) ? records.find((record) => !isWhole(record)) : undefined;
    if (unsound === undefined) continue;
    const { name, id } = asPlainRecord(unsound);
    throw new AppError('errors:sync.unsoundRecord', { name: String(name ?? id).slice(0, 60) });
  }
}

const isSound = (record: unknown): record is Record<string, unknown> =>
  isPlainRecord(record) &&
  Object.keys(record).every((name) => record[name] === null || (readers.get(name)?.(record[name]) ?? true));

/** None lies below itself: a merge would look for its place without an end. */
const areSoundGroups = (groups: unknown, above = ['']): boolean =>
  Array.isArray(groups) &&
  above.length <= deepestGroup &&
  groups.every(
    (group) =>
      isSound(group) &&
      isText(group.id) &&
      isText(group.name) &&
      !above.includes(group.id as string) &&
      (group.children == null || areSoundGroups(group.children, [...above, group.id as string])),
  );

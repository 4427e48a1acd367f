import { asPlainRecord, isPlainRecord } from '#contract/plain-record.ts';
import type { SyncData, SyncKind } from '#contract/ssh/sync-data.ts';
import type { Credential } from '#core/credentials/credential-records.ts';
import type { CredentialSecrets } from '#core/credentials/credential-store.host.ts';
import { AppError } from '#core/errors/app-error.ts';
import type { Host, HostSecrets } from '#core/hosts/host.ts';
import type { SFTPFavoritePath } from '#core/hosts/sftp-favorite-records.ts';
import type { NetworkProxy } from '#core/network-proxies/network-proxy-records.ts';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';
import type { Snippet, SnippetGroup } from '#core/snippets/snippet-records.ts';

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
type Reader = (value: unknown) => boolean;

const isText: Reader = (value) => typeof value === 'string' && value.length <= longestText;
/** Of any length: scripts, pictures and keys. */
const isLongText: Reader = (value) => typeof value === 'string';
const isTextList: Reader = (value) => Array.isArray(value) && value.every(isText);
const isTextRecord: Reader = (value) => isPlainRecord(value) && Object.values(value).every(isLongText);
/** Some clients write them as texts. */
const isNumber: Reader = (value) => typeof value !== 'object';
/** Screens don't rely on it. */
const isAnything: Reader = () => true;

type SyncedField =
  | keyof Host
  | keyof HostSecrets
  | keyof Credential
  | keyof CredentialSecrets
  | keyof NetworkProxy
  | keyof PortForwardRule
  | keyof Snippet
  | keyof SnippetGroup
  | keyof SFTPFavoritePath
  // Of logos, and of hosts that earlier versions sync.
  | 'objectKey'
  | 'sha256'
  | `proxy${'Type' | 'Address' | 'Port' | 'Username'}`;

/** Each field means the same in all records. Those of later versions may hold anything, too. */
const fieldReaders: Record<SyncedField, Reader> = {
  address: isText,
  aiCommandExecution: isAnything,
  aiCommandPolicy: isAnything,
  assetDescription: isText,
  assetName: isText,
  authMode: isText,
  authType: isText,
  autoStart: isAnything,
  backspaceMode: isText,
  connectMode: isText,
  connectTimeout: isNumber,
  content: isLongText,
  createdAt: isNumber,
  credentialId: isText,
  customId: isText,
  detectedAt: isAnything,
  detectedOS: isText,
  encoding: isText,
  environment: isTextRecord,
  groupId: isText,
  hostGroupIds: isTextList,
  hostId: isText,
  hostIds: isTextList,
  id: isText,
  jumpHostIds: isTextList,
  keyType: isText,
  label: isText,
  listenHost: isText,
  localPort: isNumber,
  logo: isLongText,
  manualExecute: isAnything,
  name: isText,
  objectKey: isText,
  order: isNumber,
  orderIndex: isNumber,
  otpEnabled: isAnything,
  otpPrompt: isText,
  otpSecret: isLongText,
  passphrase: isLongText,
  password: isLongText,
  path: isText,
  port: isNumber,
  privateKey: isLongText,
  protocol: isText,
  proxyAddress: isText,
  proxyId: isText,
  proxyPassword: isLongText,
  proxyPort: isNumber,
  proxyProtocol: isText,
  proxyType: isText,
  proxyUsername: isText,
  remark: isText,
  remoteHost: isText,
  remotePort: isNumber,
  restrictedShell: isAnything,
  scope: isText,
  serialBaudRate: isNumber,
  serialDataBits: isAnything,
  serialParity: isAnything,
  serialPort: isText,
  serialStopBits: isAnything,
  sftpCwdTrackingMode: isAnything,
  sftpDefaultDirectory: isText,
  sftpShowHiddenFilesMode: isAnything,
  sha256: isText,
  sshKeepAlive: isAnything,
  startupCommand: isLongText,
  type: isText,
  updatedAt: isNumber,
  username: isText,
};
const readers = new Map<string, Reader>(Object.entries(fieldReaders));

/** Nobody makes more levels by hand. */
const deepestGroup = 100;

/**
 * Throws where a record holds what the screens can't show. Once it were stored, the list of hosts would fail at each
 * start. So no device takes such a library, and none may send it.
 */
export function requireSoundRecords(data: SyncData): void {
  const { version, exportedAt, settings, descent, hostGroups, ...others } = data;
  if (!areSoundGroups(hostGroups)) throw new AppError('errors:sync.invalidArray', { key: 'hostGroups' });
  for (const [key, records] of Object.entries(others))
    if (Array.isArray(records))
      for (const record of records) requireSoundRecord(record, needed[key as SyncKind]);
}

/** Also for each that is saved here: it would keep the whole library from being synced. */
export function requireSoundRecord(record: unknown, fields: readonly string[] = []): void {
  if (isSound(record) && fields.every((name) => record[name] != null)) return;
  const { name, label, id } = asPlainRecord(record);
  throw new AppError('errors:sync.unsoundRecord', { name: String(name ?? label ?? id).slice(0, 60) });
}

const isSound = (record: unknown): record is Record<string, unknown> =>
  isPlainRecord(record) &&
  Object.keys(record).every((name) => record[name] == null || (readers.get(name)?.(record[name]) ?? true));

/** None lies below itself: a merge would look for its place without an end. */
export const areSoundGroups = (groups: unknown, above = ['']): boolean =>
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

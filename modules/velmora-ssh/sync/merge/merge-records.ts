import { isDeepStrictEqual } from 'node:util';
import type { comparedFields, namingFields } from '#contract/ssh/sync-conflict-fields.ts';
import type { SyncRecord } from '#contract/ssh/sync-data.ts';

/** A record as it was, and as each side has it now; undefined where it isn't there. */
export interface Versions {
  base: SyncRecord | undefined;
  local: SyncRecord | undefined;
  remote: SyncRecord | undefined;
}

/** Nobody is asked about these: a new place in a list, a time, what a connection has found out. */
const quietFields = [
  'createdAt',
  'updatedAt',
  'orderIndex',
  'order',
  'position',
  'detectedOS',
  'detectedAt',
  'objectKey',
  // Only of folders that two devices have marked: everything else is told apart by it.
  'id',
];

type PlainField = (typeof namingFields | typeof comparedFields)[number];

/** Of a bastion that both devices have signed in to anew: either one lets both in. */
const signInFields = ['apiToken', 'apiTokenId'];

/**
 * Fields of the same part mean something only together. An address, its login and all that isn't named here, such as secrets
 * and what a later version may add, are one.
 */
const partOf: Record<PlainField | 'logo', 'login' | 'way' | 'alone'> = {
  address: 'login',
  port: 'login',
  username: 'login',
  protocol: 'login',
  path: 'login',
  type: 'login',
  authMode: 'login',
  credentialId: 'login',
  restrictedShell: 'login',
  otpEnabled: 'login',
  otpPrompt: 'login',
  serialPort: 'login',
  serialBaudRate: 'login',
  hostId: 'login',
  listenHost: 'login',
  localPort: 'login',
  remoteHost: 'login',
  remotePort: 'login',
  proxyProtocol: 'login',
  connectMode: 'way',
  proxyId: 'way',
  jumpHostIds: 'way',
  groupId: 'alone',
  parentId: 'alone',
  // It can come with the detected system.
  logo: 'alone',
  name: 'alone',
  label: 'alone',
  customId: 'alone',
  remark: 'alone',
  content: 'alone',
  startupCommand: 'alone',
  environment: 'alone',
  encoding: 'alone',
  backspaceMode: 'alone',
  connectTimeout: 'alone',
  sshKeepAlive: 'alone',
  sftpDefaultDirectory: 'alone',
  sftpShowHiddenFilesMode: 'alone',
  aiCommandPolicy: 'alone',
};

const fieldsOf = (wanted: string): string[] =>
  Object.entries(partOf).flatMap(([field, part]) => (part === wanted ? [field] : []));
const parts = [fieldsOf('way'), ...fieldsOf('alone').map((field) => [field])];

/** Whether a user has decided about these fields on that side while the other one didn't know: what it has counts as new. */
export type Decided = (side: 'local' | 'remote', fields?: string[]) => boolean;
const undecided: Decided = () => false;

/**
 * The record that both sides' changes lead to, or the versions between which the user has to choose. These differ only in what
 * both have changed.
 */
export function mergeRecord(
  { base, local, remote }: Versions,
  isDecided = undecided,
): { merged: SyncRecord | undefined } | { conflict: Versions } {
  if (!local || !remote) {
    const left = local ?? remote;
    if (!base || !left) return { merged: left };
    const isWanted = isDecided(local ? 'local' : 'remote');
    return !isWanted && isSameRecord(base, left, ['logo'])
      ? { merged: undefined }
      : { conflict: { base, local, remote } };
  }
  const settled = { base, local: { ...local }, remote: { ...remote } };
  for (const field of quietFields) settle(settled, [field], undecided, true);
  const others = differingFields(local, remote, parts.flat());
  for (const part of parts) settle(settled, part, isDecided);
  const isSignIn = others.every((field) => signInFields.includes(field));
  settle(settled, others, isDecided, isSignIn);
  return differingFields(settled.local, settled.remote).length === 0
    ? { merged: settled.local }
    : { conflict: settled };
}

/** Apart from what nobody is asked about. */
export const differingFields = (
  first: Partial<SyncRecord>,
  second: Partial<SyncRecord>,
  ignored: string[] = [],
): string[] =>
  Object.keys({ ...first, ...second }).filter(
    (field) =>
      !quietFields.includes(field) && !ignored.includes(field) && !isSameValue(first[field], second[field]),
  );

/** Some clients write null for a field that others leave out. */
const isSameValue = (first: unknown, second: unknown): boolean =>
  isDeepStrictEqual(first ?? null, second ?? null);

const isSameRecord = (first: SyncRecord, second: SyncRecord, ignored?: string[]): boolean =>
  differingFields(first, second, ignored).length === 0;

/** Gives both versions what the side has that has changed it; where both have, the cloud's or none. */
function settle(
  { base, local, remote }: Required<Versions>,
  fields: string[],
  isDecided: Decided,
  isQuiet = false,
): void {
  if (!local || !remote) return;
  const isOther = (one: SyncRecord, two: SyncRecord | undefined) =>
    fields.some((field) => !isSameValue(one[field], two?.[field]));
  if (!isOther(local, remote)) return;
  const isLocalNew = isDecided('local', fields) || isOther(local, base);
  const isRemoteNew = isDecided('remote', fields) || isOther(remote, base);
  if (isLocalNew && isRemoteNew && !isQuiet) return;
  const [from, to] = isRemoteNew ? [remote, local] : [local, remote];
  for (const field of fields) {
    if (field in from) to[field] = from[field];
    else delete to[field];
  }
}

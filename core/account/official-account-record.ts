import { asPlainRecord } from '#contract/plain-record.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';
import { setJSONValue } from '#core/database/json-values.ts';

/** Who is signed in with the maker's account: all that a page knows of it. */
export interface SignedInAccount {
  /** The origin that the account's requests go to. */
  accountApiUrl: string;
  user: OfficialUser;
}

/** It stays on this device. */
export interface OfficialAccount extends SignedInAccount, OfficialTokens {}

export interface OfficialTokens {
  accessToken: string;
  refreshToken: string;
  idToken: string;
  /** Of the access token; milliseconds since 1970. */
  expiresAt: number;
}

/** As the account service sends it, with whatever else it holds. */
export interface OfficialUser {
  id: string;
  name?: string;
  mail?: string;
  avatar?: string;
  sync?: OfficialAccountSyncRoute;
  [other: string]: unknown;
}

/** Where the account's sync data lies. A later route has a higher generation. */
export interface OfficialAccountSyncRoute {
  channel: string;
  generation: number;
  baseUrl: string;
}

const accountKey = 'official_account_v1';
const tokenNames = ['accessToken', 'refreshToken', 'idToken'] as const;

/** Whether there is a record at all. Touches no secret. */
export const hasOfficialAccount = async (handle: DatabaseHandle): Promise<boolean> =>
  Object.keys(await readRecord(handle)).length > 0;

/** Null when signed out. Rejects when a token can't be read. */
export async function readOfficialAccount(handle: DatabaseHandle): Promise<OfficialAccount | null> {
  const stored = await readRecord(handle);
  // Earlier versions kept the tokens in the record.
  const tokens = await Promise.all(
    tokenNames.map(async (name) => [name, stored[name] || (await handle.secrets.read(secretName(name)))]),
  );
  const account = { ...stored, ...Object.fromEntries(tokens) } as OfficialAccount;
  const isComplete = account.accessToken && account.refreshToken && account.user?.id && account.expiresAt;
  return isComplete ? account : null;
}

/** For while the tokens can't be read: the user is still signed in. */
export async function readSignedInAccount(handle: DatabaseHandle): Promise<SignedInAccount | null> {
  const stored = (await readRecord(handle)) as unknown as SignedInAccount;
  return stored.user?.id ? stored : null;
}

export async function writeOfficialAccount(handle: DatabaseHandle, account: OfficialAccount): Promise<void> {
  const { accessToken, refreshToken, idToken, ...record } = account;
  const tokens = { accessToken, refreshToken, idToken };
  await Promise.all(tokenNames.map((name) => handle.secrets.write(secretName(name), tokens[name])));
  await setJSONValue(handle, accountKey, record);
}

export async function deleteOfficialAccount(handle: DatabaseHandle): Promise<void> {
  await Promise.all(tokenNames.map((name) => handle.secrets.delete(secretName(name))));
  await setJSONValue(handle, accountKey, null);
}

/** Resolves to whether there was something to seal. */
export async function sealPlaintextAccount(handle: DatabaseHandle): Promise<boolean> {
  const stored = await readRecord(handle);
  const inClear = tokenNames.filter((name) => typeof stored[name] === 'string');
  for (const name of inClear) {
    await handle.secrets.write(secretName(name), stored[name] as string);
    delete stored[name];
  }
  if (inClear.length > 0) await setJSONValue(handle, accountKey, stored);
  return inClear.length > 0;
}

async function readRecord(handle: DatabaseHandle): Promise<Record<string, unknown>> {
  const sql = 'SELECT value FROM app_kv WHERE key = ? AND json_valid(value)';
  const row = await handle.first<{ value: string }>(sql, [accountKey]);
  return asPlainRecord(row && JSON.parse(row.value));
}

const secretName = (token: string): string => `official_account/${token}`;

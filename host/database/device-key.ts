import { createSecretKey, type KeyObject, randomBytes, randomUUID } from 'node:crypto';
import { constants, copyFileSync, linkSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { Failure } from '#contract/failure.ts';
import { isSecretLost } from '#core/database/unreadable-secret.ts';
import { failure } from './failure.ts';
import { readFromKeyring, writeToKeyring } from './system-keyring.ts';

/** Whoever needs the key may hold up the database, so a keyring that waits for its user is not waited for. */
const patience = 5_000;

/** Where the key lies. The file is written once: a key that can't be read today may be readable tomorrow. */
type KeyPlace = { store: 'keyring'; account: string } | { store: 'file'; key: string };

export const secretUnreadable = (cause: unknown): Failure =>
  failure('secret_unreadable', 'A stored secret is unreadable on this device at the moment.', cause);

/** Waiting and unlocking bring nothing back. */
export const secretLost = (cause?: unknown): Failure =>
  failure('secret_lost', 'The key to a stored secret is lost.', cause);

/**
 * A key for secrets, made at its first use; the file tells where it lies. Rejects with "secret_unreadable", or "secret_lost"
 * where the keyring answers and has no such key any more; the next call tries again.
 */
export function createDeviceKey(file: string): () => Promise<KeyObject> {
  let loading: Promise<KeyObject> | null = null;
  return async () => {
    loading ??= loadKey(file).catch((error) => {
      loading = null;
      throw error;
    });
    try {
      return await withinPatience(loading);
    } catch (error) {
      throw isSecretLost(error) ? error : secretUnreadable(error);
    }
  };
}

export const liesInClear = (file: string): boolean => readPlace(file)?.store === 'file';

async function loadKey(file: string): Promise<KeyObject> {
  const place = readPlace(file) ?? (await makeKey(file));
  const text = place.store === 'file' ? place.key : await readFromKeyring(place.account);
  const key = Buffer.from(text ?? '', 'base64');
  if (key.length !== 32) throw secretLost(new Error(`The device key is missing in the ${place.store}.`));
  // Bare bytes would be checked anew with each of thousands of secrets.
  return createSecretKey(key);
}

function readPlace(file: string): KeyPlace | null {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error instanceof SyntaxError ? secretLost(error) : error;
  }
}

async function makeKey(file: string): Promise<KeyPlace> {
  const key = randomBytes(32).toString('base64');
  const account = randomUUID();
  const place: KeyPlace = (await keyringKeeps(account, key))
    ? { store: 'keyring', account }
    : { store: 'file', key };
  return writeOnce(file, place);
}

async function keyringKeeps(account: string, key: string): Promise<boolean> {
  try {
    await withinPatience(writeToKeyring(account, key));
    return (await withinPatience(readFromKeyring(account))) === key;
  } catch {
    return false;
  }
}

/** The file appears whole or not at all, and never replaces one that another process has made meanwhile. */
function writeOnce(file: string, place: KeyPlace): KeyPlace {
  const draft = `${file}.${randomUUID()}`;
  writeFileSync(draft, JSON.stringify(place), { flag: 'wx', mode: 0o600, flush: true });
  try {
    publish(draft, file);
    return place;
  } catch (error) {
    const other = readPlace(file);
    if (!other) throw error;
    return other;
  } finally {
    rmSync(draft);
  }
}

function publish(draft: string, file: string): void {
  try {
    linkSync(draft, file);
  } catch {
    // Android allows no hard links.
    copyFileSync(draft, file, constants.COPYFILE_EXCL);
  }
}

async function withinPatience<Result>(work: Promise<Result>): Promise<Result> {
  const { promise: timeUp, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(new Error('The system keyring did not answer in time.')), patience);
  try {
    return await Promise.race([work, timeUp]);
  } finally {
    clearTimeout(timer);
  }
}

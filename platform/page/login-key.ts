import { hexToBytes } from '@noble/hashes/utils.js';
import { keyName } from '#contract/login-proof.ts';
import { readPageMeta } from './page-meta.ts';

const databaseName = 'velmora-login';
const storeName = 'keys';

/** Null: nobody has let this browser in, or it has forgotten. */
export async function findLoginKey(): Promise<CryptoKey | null> {
  const given = readPageMeta(keyName);
  if (!given) return readStored().catch(() => null);
  const algorithm = { name: 'HMAC', hash: 'SHA-256' };
  // No script can read it out again, not even one of another program that takes our port.
  const key = await crypto.subtle.importKey('raw', hexToBytes(given), algorithm, false, ['sign', 'verify']);
  // A browser that stores nothing is in until the page is left.
  await store(key).catch((error) => console.warn('[login] the browser does not keep the login', error));
  return key;
}

const readStored = async (): Promise<CryptoKey | null> =>
  (await finish((await openStore('readonly')).get(keyName))) ?? null;

const store = async (key: CryptoKey) => finish((await openStore('readwrite')).put(key, keyName));

async function openStore(mode: IDBTransactionMode): Promise<IDBObjectStore> {
  const opening = indexedDB.open(databaseName, 1);
  opening.onupgradeneeded = () => opening.result.createObjectStore(storeName);
  const database = await finish(opening);
  return database.transaction(storeName, mode).objectStore(storeName);
}

const finish = <Result>(request: IDBRequest<Result>): Promise<Result> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });

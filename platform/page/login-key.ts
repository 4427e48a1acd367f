import { hexToBytes } from '@noble/hashes/utils.js';
import { keyName, loginStore, type PageMark, type StoredLogin } from '#contract/login-proof.ts';
import { readPageMeta } from './page-meta.ts';

/** Null: the browser has lost the key that belongs to this page. */
export async function findLoginKey({ browser }: PageMark): Promise<CryptoKey | null> {
  const given = readPageMeta(keyName);
  if (!given) {
    const stored = await readStored().catch(() => null);
    return stored?.browser === browser ? stored.key : null;
  }
  const algorithm = { name: 'HMAC', hash: 'SHA-256' };
  // No script can read it out again, not even one of another program that takes our port.
  const key = await crypto.subtle.importKey('raw', hexToBytes(given), algorithm, false, ['sign', 'verify']);
  void keep({ browser, key });
  return key;
}

/** Another tab that comes back at the same time clears the storage once more, or breaks off what we do there. */
async function keep(login: StoredLogin): Promise<void> {
  let failure: unknown = await store(login).catch((error) => error);
  for (const pause of [1000, 10_000]) {
    await new Promise((resolve) => setTimeout(resolve, pause));
    if (!(await readStored().catch(() => undefined))) failure = await store(login).catch((error) => error);
  }
  // It is in until the page is left.
  if (failure) console.warn('[login] the browser does not keep the login', failure);
}

const readStored = async (): Promise<StoredLogin | undefined> =>
  finish((await openStore('readonly')).get(loginStore.entry));

async function store(login: StoredLogin): Promise<void> {
  const logins = await openStore('readwrite');
  logins.put(login, loginStore.entry);
  await new Promise<void>((resolve, reject) => {
    logins.transaction.oncomplete = () => resolve();
    logins.transaction.onabort = () => reject(logins.transaction.error);
  });
}

async function openStore(mode: IDBTransactionMode): Promise<IDBObjectStore> {
  const opening = indexedDB.open(loginStore.database, 1);
  opening.onupgradeneeded = () => opening.result.createObjectStore(loginStore.store);
  const database = await finish(opening);
  return database.transaction(loginStore.store, mode).objectStore(loginStore.store);
}

const finish = <Result>(request: IDBRequest<Result>): Promise<Result> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });

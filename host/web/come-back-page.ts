import { hostAddress } from '#contract/host-addresses.ts';
import { comeBackText, loginStore } from '#contract/login-proof.ts';
import type { BarePage } from './message-page.ts';
import { nameOfCode } from './one-time-codes.ts';

/**
 * Empty, and gone at once: it signs our question with the key that the browser has kept. Whatever stands between us and
 * the browser may read it and use the key too. All that it gains is that our page opens, which it doesn't get to see.
 */
export const comeBackPage = (question: string): BarePage => ({
  script: `const { database, store, entry } = ${JSON.stringify(loginStore)};
const finish = (request) => new Promise((resolve, reject) => {
  request.onsuccess = () => resolve(request.result);
  request.onerror = () => reject(request.error);
});
async function readLogin() {
  const opening = indexedDB.open(database, 1);
  opening.onupgradeneeded = () => opening.result.createObjectStore(store);
  const opened = await finish(opening);
  const login = await finish(opened.transaction(store).objectStore(store).get(entry));
  opened.close();
  return login;
}
async function comeBack() {
  // Chromium may fail at a page that it clears of a worker while that one still has a hand in it.
  const workers = await navigator.serviceWorker?.getRegistrations();
  await Promise.all((workers ?? []).map((worker) => worker.unregister()));
  const login = await readLogin();
  const text = new TextEncoder().encode(${JSON.stringify(comeBackText(question))});
  const signature = new Uint8Array(await crypto.subtle.sign('HMAC', login.key ?? login, text));
  const proof = new URLSearchParams({
    browser: login.browser ?? '',
    signature: Array.from(signature, (byte) => byte.toString(16).padStart(2, '0')).join(''),
  });
  location.replace('${hostAddress.comeBack}${question}?' + proof + ${noteOf(question)});
}
comeBack().catch(() => location.replace('${hostAddress.login}'));`,
});

/** Empty, too: it only takes along what was open. */
export const notingPage = (question: string): BarePage => ({
  script: `location.replace('${hostAddress.enter}${question}' + ${noteOf(question)});`,
});

/**
 * What was open, for the app's page: redirects hand on what follows the "#". The app counts its entries anew, as going back
 * to the older ones loads a page.
 */
const noteOf = (question: string): string =>
  `'#' + new URLSearchParams({ '${nameOfCode(question)}': JSON.stringify({ ...history.state, position: undefined }) })`;

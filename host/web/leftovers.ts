import type { IncomingMessage } from 'node:http';
import { isChromium } from './page-policy.ts';

// Another program that had our port may have left things in the browser: a service worker, which stands between us and
// our page from then on, and pages and scripts in the cache under the names of ours. What stands here clears them away.

/**
 * Headers of an answer that leads on. Browsers may take the script of a new worker out of their cache, but for Chromium:
 * it asks us, and takes long to clear that.
 */
export const clearing = (request: IncomingMessage) => ({
  'clear-site-data': isChromium(request) ? '"storage"' : '"cache", "storage"',
});

/** For a page that such a worker has asked for by itself. */
export const loadDirectly = `navigator.serviceWorker.getRegistrations()
  .then((workers) => Promise.all(workers.map((worker) => worker.unregister())))
  .then(() => location.reload());`;

/** For the app's page, which no worker gets at. Foreign scripts don't run in it: the browser tells them by their digest, and reports an error. */
export const clearLeftovers = `if (location.pathname !== '/') fetch('/', { cache: 'reload' });
addEventListener('error', async ({ target }) => {
  if (!target.integrity || Math.abs(Date.now() - sessionStorage.getItem('velmora-cleared-at')) < 60000) return;
  sessionStorage.setItem('velmora-cleared-at', Date.now());
  const { integrity } = JSON.parse(document.querySelector('[type=importmap]').textContent);
  const { href = '' } = target;
  await Promise.all([...Object.keys(integrity), href].map((path) => fetch(path, { cache: 'reload' })));
  if (href || !document.querySelector('#root > :not([role=alert])')) location.reload();
}, true);`;

/**
 * Browsers ask us for the script of such a worker again: with the next page, or after a day if they have kept it. This
 * one takes its place, ends itself and loads its pages anew.
 */
export const lastWorker = `addEventListener('install', () => skipWaiting());
addEventListener('activate', (event) => event.waitUntil(leave()));
async function leave() {
  await registration.unregister();
  for (const page of await clients.matchAll({ type: 'window' })) page.navigate(page.url);
}
`;

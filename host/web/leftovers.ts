// Another program that had our port may have left things in the browser: a service worker, which stands between us and
// our page from then on, and scripts in the cache under the names of ours. These scripts clear them away.

const removeWorkers = `async function removeWorkers() {
  const workers = await navigator.serviceWorker?.getRegistrations() ?? [];
  await Promise.all(workers.map((worker) => worker.unregister()));
  return workers.length > 0;
}`;

/** For a page that has come through such a worker. */
export const loadDirectly = `${removeWorkers}
removeWorkers().then(() => location.reload());`;

/** For the app's page. Foreign scripts don't run in it: the browser tells them by their digest, and reports an error. */
export const clearLeftovers = `${removeWorkers}
const cleared = removeWorkers().then((found) => found && location.reload());
addEventListener('error', async ({ target }) => {
  if (!target.integrity || Date.now() - sessionStorage.getItem('velmora-cleared-at') < 60000) return;
  sessionStorage.setItem('velmora-cleared-at', Date.now());
  await cleared;
  const { integrity } = JSON.parse(document.querySelector('[type=importmap]').textContent);
  await Promise.all(Object.keys(integrity).map((path) => fetch(path, { cache: 'reload' })));
  if (!document.querySelector('#root > *')) location.reload();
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

/**
 * While the host was stopped, another program that had its port may have left a worker in this browser, which would stand
 * between the host and us. False: one does so already, and lets go only of a page that is left.
 */
export async function keepWorkersOut(): Promise<boolean> {
  // Some browsers have none in private windows.
  if (!navigator.serviceWorker) return true;
  const workers = await navigator.serviceWorker.getRegistrations();
  await Promise.all(workers.map((worker) => worker.unregister()));
  // The host has the browser clear its cache with the answer: the script of a new one could lie there.
  await fetch('/', { cache: 'reload' });
  return navigator.serviceWorker.controller === null;
}

import { pageKeyName } from '#contract/host-addresses.ts';
import { connectToHost, type LinkedHost } from '#platform/link/connect-to-host.ts';
import { linkAddress } from './host-address.ts';

const reloadedAtName = 'velmora-reloaded-at';

/** The page's way to the host. A page that is older than the host loads itself again, once a minute at most. */
export async function connectPage(): Promise<LinkedHost> {
  if (!localStorage.getItem(pageKeyName)) {
    // The browser has forgotten it; the host's page tells the way in.
    location.replace('/login');
    return new Promise(() => {});
  }
  try {
    const host = await connectToHost({ url: linkAddress() });
    addEventListener('online', () => host.reconnectNow());
    document.addEventListener('visibilitychange', () => {
      if (document.visibilityState === 'visible') host.reconnectNow();
    });
    return host;
  } catch (error) {
    const reloadedAt = Number(sessionStorage.getItem(reloadedAtName));
    if ((error as { code?: string }).code !== 'outdated_page' || Date.now() - reloadedAt < 60_000)
      throw error;
    sessionStorage.setItem(reloadedAtName, String(Date.now()));
    location.reload();
    return new Promise(() => {});
  }
}

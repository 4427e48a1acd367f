import { hostAddress } from '#contract/host-addresses.ts';
import { connectToHost, type LinkedHost } from '#platform/link/connect-to-host.ts';
import { prepareFileAddresses } from './host-address.ts';
import { createHostDoor } from './host-door.ts';
import { findLoginKey } from './login-key.ts';
import { readPageMark } from './page-meta.ts';

const reloadedAtName = 'velmora-reloaded-at';

/** The page's way to the host. A page that is older than the host loads itself again, once a minute at most. */
export async function connectPage(): Promise<LinkedHost> {
  // A one-time code opens nothing a second time.
  if (location.search) history.replaceState(history.state, '', '/');
  const key = findLoginKey();
  const mark = readPageMark();
  try {
    const [host] = await Promise.all([
      connectToHost(createHostDoor(key, mark)),
      prepareFileAddresses(key, mark),
    ]);
    addEventListener('online', () => host.reconnectNow());
    document.addEventListener('visibilitychange', () => {
      if (document.visibilityState === 'visible') host.reconnectNow();
    });
    return host;
  } catch (error) {
    const { code } = error as { code?: string };
    if (code === 'unknown_host') {
      // Its own page tells the way in.
      location.replace(hostAddress.login);
      return new Promise(() => {});
    }
    const reloadedAt = Number(sessionStorage.getItem(reloadedAtName));
    if (code !== 'outdated_page' || Date.now() - reloadedAt < 60_000) throw error;
    sessionStorage.setItem(reloadedAtName, String(Date.now()));
    location.reload();
    return new Promise(() => {});
  }
}

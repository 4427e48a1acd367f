import { hostAddress } from '#contract/host-addresses.ts';
import { connectToHost, type LinkedHost } from '#platform/link/connect-to-host.ts';
import { createHostDoor } from './host-door.ts';
import { findLoginKey } from './login-key.ts';
import { readPageMark } from './page-meta.ts';

const reloadedAtName = 'velmora-reloaded-at';

/** The page's way to the host. A page that is older than the host loads itself again, once a minute at most. */
export async function connectPage(): Promise<LinkedHost> {
  const mark = readPageMark();
  const key = findLoginKey(mark);
  if (location.pathname.startsWith(hostAddress.enter)) leaveCodeBehind();
  try {
    const host = await connectToHost(createHostDoor(key, mark));
    addEventListener('online', () => host.reconnectNow());
    document.addEventListener('visibilitychange', () => {
      if (document.visibilityState === 'visible') host.reconnectNow();
    });
    return host;
  } catch (error) {
    const { code } = error as { code?: string };
    if (code === 'unknown_host') {
      // This page's login isn't the stored one. It may have come in another tab.
      location.replace(hostAddress.comeBack);
      return new Promise(() => {});
    }
    const reloadedAt = Number(sessionStorage.getItem(reloadedAtName));
    if (code !== 'outdated_page' || Math.abs(Date.now() - reloadedAt) < 60_000) throw error;
    sessionStorage.setItem(reloadedAtName, String(Date.now()));
    location.reload();
    return new Promise(() => {});
  }
}

function leaveCodeBehind(): void {
  // Another page on the way here may have noted what was open, under the code's name.
  const [, name] = location.pathname.split('.');
  const noted = name && new URLSearchParams(location.hash.slice(1)).get(name);
  history.replaceState(noted ? JSON.parse(noted) : history.state, '', '/');
}

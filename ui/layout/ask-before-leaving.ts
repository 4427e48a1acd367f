import type { Observed } from '#contract/listen.ts';
import type { LinkState } from '#platform/link/connect-to-host.ts';
import { sshSessionManager } from '#session/session-manager.ts';

/** Live sessions end when the page is closed or reloaded, so the browser asks first. */
export function askBeforeLeaving(link: Observed<LinkState>): void {
  addEventListener('beforeunload', (event) => {
    const canGoOn = link.get() === 'connected' || link.get() === 'reconnecting';
    const isLive = sshSessionManager
      .getSessionsSnapshot()
      .some(({ status }) => status === 'connecting' || status === 'connected');
    if (canGoOn && isLive) event.preventDefault();
  });
}

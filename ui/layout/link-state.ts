import { createContext, use, useSyncExternalStore } from 'react';
import type { Observed } from '#contract/listen.ts';
import type { LinkState } from '#platform/link/connect-to-host.ts';
import { createObserved } from '#platform/observed.ts';

/** The page's link to the host. */
export const LinkContext = createContext<Observed<LinkState>>(createObserved<LinkState>('connected'));

export function useLinkState(): LinkState {
  const link = use(LinkContext);
  return useSyncExternalStore(link.listen, link.get);
}

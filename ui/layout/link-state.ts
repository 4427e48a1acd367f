import { createContext, use, useSyncExternalStore } from 'react';
import type { LinkedHost, LinkState } from '#platform/link/connect-to-host.ts';
import { createObserved } from '#platform/observed.ts';

/** The page's link to the host. */
export const LinkContext = createContext<Pick<LinkedHost, 'state' | 'lapsedOrders' | 'takeOver'>>({
  state: createObserved<LinkState>('connected'),
  lapsedOrders: createObserved(0),
  takeOver() {},
});

export function useLinkState(): LinkState {
  const { state } = use(LinkContext);
  return useSyncExternalStore(state.listen, state.get);
}

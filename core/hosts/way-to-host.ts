import { joinAddress } from '#contract/server-address.ts';
import type { Host } from './host.ts';

/** What leads to a host. */
export type ReachedHost = Pick<Host, 'address' | 'port' | 'connectMode' | 'proxyId' | 'jumpHostIds'>;

/**
 * The way to a server, as a text that no other server has. The address alone doesn't tell it: networks behind different jump
 * hosts or proxies may use the same ones.
 */
export function wayTo({ address, port, connectMode, proxyId = '', jumpHostIds = [] }: ReachedHost): string {
  const over = connectMode === 'proxy' ? [proxyId] : connectMode === 'jump' ? jumpHostIds : [];
  return [...over.map((id) => id.trim()).filter(Boolean), joinAddress(address.trim(), port)].join(' > ');
}

import { joinAddress } from '#contract/server-address.ts';
import type { HostSummary } from '#core/hosts/host-summaries.host.ts';
import type { Bastion } from '#hosts/bastion.ts';
import type { ZorvaneAsset } from '#session/bastion/zorvane-assets.ts';

/** What a row of the Hosts tab stands for. */
export type HostTarget =
  | { kind: 'local'; host: HostSummary }
  /** `host` is made for the lists and stored nowhere. */
  | { kind: 'zorvane'; host: HostSummary; asset: ZorvaneAsset; bastion: Bastion };

/** Null for a serial host: it comes from another device, and there is no port for it here. */
export const targetTerminalProtocol = ({ host: { protocol } }: HostTarget): 'ssh' | 'telnet' | null =>
  protocol === 'serial' ? null : protocol;

/** A network device's shell knows nothing but its own commands. */
export const offersTmux = ({ host: { protocol, restrictedShell } }: HostTarget): boolean =>
  protocol === 'ssh' && !restrictedShell;

/** The same in every language. */
export const protocolLabel = (protocol: HostSummary['protocol']): string =>
  ({ ssh: 'SSH', telnet: 'Telnet', serial: 'Serial' })[protocol];

/** The line under a host's name. */
export function hostConnectionLabel({ protocol, serialPort, username, address, port }: HostSummary): string {
  if (protocol === 'serial') return `Serial · ${serialPort || address}`;
  if (protocol === 'telnet') return `Telnet · ${joinAddress(address, port || 23)}`;
  return `${username ? `${username}@` : ''}${joinAddress(address, port)}`;
}

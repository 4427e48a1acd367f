import { joinAddress } from '#contract/server-address.ts';
import type { SessionPurpose } from '#contract/ssh/connection.ts';
import type { PortForwardConfig, PortForwardProxy, PortForwardRuntime } from '#contract/ssh/port-forwards.ts';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';

/** As much of a rule as it takes to run it. */
type Forwarding = Pick<
  PortForwardRule,
  'type' | 'protocol' | 'proxyProtocol' | 'listenHost' | 'localPort' | 'remoteHost' | 'remotePort'
>;

export interface PortForwardAccess {
  address: string;
  /** Null when it is nothing for a browser. */
  url: string | null;
}

export function portForwardConfigFromRule(rule: Forwarding): PortForwardConfig {
  const { type, listenHost, localPort, remotePort } = rule;
  const listen = { ...(listenHost && { listenHost }), listenPort: localPort };
  if (type === 'dynamic') return { mode: type, ...listen, proxyProtocol: proxyProtocolOf(rule) };
  const targetHost = rule.remoteHost.trim();
  return { mode: type, ...listen, ...(targetHost && { targetHost }), targetPort: remotePort };
}

/** Whether the session was opened for forwards alone and has none left. */
export const portForwardSessionCanBeReleased = (
  purpose: SessionPurpose,
  forwards: readonly { sessionId: string | null }[],
  sessionId: string,
): boolean => purpose === 'port-forward' && forwards.every((forward) => forward.sessionId !== sessionId);

/** Where the user reaches it. Null while no port is known. */
export function portForwardAccessTarget(
  rule: Forwarding,
  runtime: PortForwardRuntime | null,
): PortForwardAccess | null {
  const isRemote = rule.type === 'remote';
  const host = isRemote
    ? runtime?.targetHost || rule.remoteHost.trim()
    : numbered(runtime?.listenHost || rule.listenHost);
  const port = isRemote ? (runtime?.targetPort ?? rule.remotePort) : (runtime?.listenPort ?? rule.localPort);
  if (port === 0) return null;
  const isWeb = leadsToWebPage(rule);
  const address = joinAddress((isWeb && loopbackFor(host)) || host || '127.0.0.1', port);
  return { address, url: isWeb ? `${rule.protocol}://${address}` : null };
}

export const leadsToWebPage = ({ type, protocol }: Forwarding): boolean =>
  type !== 'dynamic' && (protocol === 'http' || protocol === 'https');

const proxyProtocolOf = ({ proxyProtocol }: Forwarding): PortForwardProxy => proxyProtocol ?? 'socks5';

/** Another program can have the second address of that name. */
const numbered = (host: string | undefined) => (host === 'localhost' ? '127.0.0.1' : host);

/** "All addresses" is nothing that a browser could open. */
const loopbackFor = (host: string | undefined) =>
  host === '0.0.0.0' ? '127.0.0.1' : host === '::' ? '::1' : null;

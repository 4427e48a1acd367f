import { joinAddress } from '#contract/server-address.ts';
import type { PortForwardRuntime } from '#contract/ssh/port-forwards.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';

/**
 * Where it listens: the real port once it runs. A server that is asked to listen for others may do so for itself alone:
 * then its name stands for its address.
 */
export function listenText(
  rule: PortForwardRule,
  forward: PortForwardRuntime | null,
  serverName: string | undefined,
): string {
  const port = forward?.listenPort || rule.localPort || i18n.t('tools:portForwarding.automatic');
  const { type, listenHost = '' } = rule;
  if (type !== 'remote') return forward?.listenAddress ?? joinAddress(listenHost || '127.0.0.1', port);
  const isForItself = /^(127\.|::1$|localhost$)/.test(listenHost);
  return isForItself ? joinAddress(listenHost, port) : `${serverName ?? '0.0.0.0'}:${port}`;
}

/** Where the connections go. */
export function targetText(rule: PortForwardRule, forward: PortForwardRuntime | null): string {
  if (forward) return runtimeTargetText(forward);
  if (rule.type === 'dynamic') return (rule.proxyProtocol ?? 'socks5').toUpperCase();
  const host = rule.remoteHost || (rule.type === 'remote' ? '127.0.0.1' : '*');
  return joinAddress(host, rule.remotePort);
}

export const runtimeTargetText = (forward: PortForwardRuntime): string =>
  forward.mode === 'dynamic'
    ? forward.proxyProtocol.toUpperCase()
    : joinAddress(forward.targetHost, forward.targetPort);

/** What its connections meet. */
export function forwardProblem(forward: PortForwardRuntime): string | undefined {
  const { error } = forward;
  if (!error) return undefined;
  const kind = error === 'refused' || error === 'prohibited' ? error : 'unreachable';
  return i18n.t(`tools:portForwarding.answers.${kind}`, {
    target: runtimeTargetText(forward),
    reason: error,
  });
}

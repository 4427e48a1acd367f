import { joinAddress } from '#contract/server-address.ts';
import type { PortForwardRuntime } from '#contract/ssh/port-forwards.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';

/** Where it listens: the real port once it runs. On which of its addresses a server listens is its own choice. */
export function listenText(
  rule: PortForwardRule,
  forward: PortForwardRuntime | null,
  serverName: string | undefined,
): string {
  const port = forward?.listenPort || rule.localPort || i18n.t('tools:portForwarding.automatic');
  if (rule.type === 'remote') return joinAddress(serverName ?? '0.0.0.0', port);
  return forward?.listenAddress ?? joinAddress(rule.listenHost || '127.0.0.1', port);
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

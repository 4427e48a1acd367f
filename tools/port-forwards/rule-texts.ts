import type { PortForwardRuntime } from '#contract/ssh/port-forwards.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';
import { joinAddress } from '#session/port-forward-rules.ts';

/** Where it listens: the real port once it runs. */
export function listenText(rule: PortForwardRule, forward: PortForwardRuntime | undefined): string {
  if (forward) return forward.listenAddress;
  const host = rule.listenHost || (rule.type === 'remote' ? '0.0.0.0' : '127.0.0.1');
  return joinAddress(host, rule.localPort || i18n.t('tools:portForwarding.automatic'));
}

/** Where the connections go. */
export function targetText(rule: PortForwardRule, forward: PortForwardRuntime | undefined): string {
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

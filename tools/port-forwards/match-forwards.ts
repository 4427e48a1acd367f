import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';
import { parseZorvanePortForwardTarget } from '#core/port-forwards/zorvane-port-forward-target.ts';
import { zorvaneAssetHostId } from '#session/bastion/zorvane-asset-host.ts';
import { portForwardRuntimeMatchesRule } from '#session/port-forward-rules.ts';
import type { ManagedPortForward } from '#session/port-forwards.ts';

export interface MatchedForwards {
  byRuleId: ReadonlyMap<string, ManagedPortForward>;
  /** Forwards that run for no rule. */
  others: readonly ManagedPortForward[];
}

/**
 * Which forward runs for which rule: the one that it was started for. A forward that was started for none goes to the
 * first rule that asks for the same.
 */
export function matchForwards(
  rules: readonly PortForwardRule[],
  forwards: readonly ManagedPortForward[],
  hostIdOfSession: (sessionId: string) => string | undefined,
): MatchedForwards {
  const byRuleId = new Map<string, ManagedPortForward>();
  const free = new Set(forwards);
  const claim = (rule: PortForwardRule, forward: ManagedPortForward | undefined) => {
    if (!forward) return;
    byRuleId.set(rule.id, forward);
    free.delete(forward);
  };
  for (const rule of rules)
    claim(
      rule,
      forwards.find(({ ruleId }) => ruleId === rule.id),
    );
  for (const rule of rules) {
    if (byRuleId.has(rule.id)) continue;
    const wanted = { ...rule, hostId: sessionHostId(rule) };
    const matches = (forward: ManagedPortForward) =>
      !forward.ruleId &&
      portForwardRuntimeMatchesRule(forward, wanted, hostIdOfSession(forward.sessionId) ?? '');
    claim(rule, [...free].find(matches));
  }
  return { byRuleId, others: [...free] };
}

/** Sessions name a bastion's asset in a way of their own. */
function sessionHostId({ hostId }: PortForwardRule): string {
  const target = parseZorvanePortForwardTarget(hostId);
  return target ? zorvaneAssetHostId(target.profileId, target.assetId) : hostId;
}

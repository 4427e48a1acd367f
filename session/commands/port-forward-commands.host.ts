import { getPortForward } from '#core/port-forwards/port-forward-store.host.ts';
import { hostSessions, ruleStarts } from '#session/host-sessions.ts';

/** Resolves once the start is under way. How it goes stands in `ruleStartsState`. */
export async function startRule(ruleId: string): Promise<void> {
  const rule = await getPortForward(ruleId);
  if (rule) void ruleStarts.start(rule);
}

/** Also forgets a failure that the user has read. */
export const cancelRuleStart = async (ruleId: string): Promise<void> => ruleStarts.cancel(ruleId);

export const stopPortForward = hostSessions.stopPortForward;

import type { ApprovalPolicy } from '#contract/ssh/agent.ts';
import type { Risk } from './risk.ts';
import type { UserWords } from './user-words.ts';

export type Decision = 'run' | 'review' | 'ask';

/** What the rules need to know beside the step itself. */
export interface Circumstances {
  words: UserWords;
  /** The step works on no host, or on one that the user's request is about. */
  isHostWanted: boolean;
  /** The agent has changed programs there that the user hasn't seen: what is started now may do something new. */
  isHostChanged: boolean;
  /** It tells what others have said. */
  isHearsay: boolean;
}

/**
 * Whether a step may run. The user's words only ever narrow that, since no rule can tell an order from a question or a
 * prohibition. The reviewing model is only asked where its mistake could be borne.
 */
export function decide(policy: ApprovalPolicy, risk: Risk, circumstances: Circumstances): Decision {
  const { words, isHostWanted, isHostChanged, isHearsay } = circumstances;
  if (isHearsay) return 'ask';
  if (policy === 'auto') return 'run';
  if (policy === 'always') return 'ask';

  if (!risk.addresses.every(words.admitAddress)) return 'ask';
  if (risk.level === 'reads' && isHostWanted) return 'run';
  if (policy === 'balanced' || risk.level === 'grave') return 'ask';
  return risk.startsPrograms && isHostChanged ? 'ask' : 'review';
}

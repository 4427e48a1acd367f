import type { ApprovalPolicy } from '#contract/ssh/agent.ts';
import type { Risk } from './risk.ts';
import type { UserWords } from './user-words.ts';

export type Decision = 'run' | 'review' | 'ask';

/** What the rules need to know beside the step itself. */
export interface Circumstances {
  words: UserWords;
  /** The step works on no host, on the only one there is, or on one that the user has mentioned. */
  isHostWanted: boolean;
  /** The agent has changed programs there that the user hasn't seen: what is started now may do something new. */
  isHostChanged: boolean;
}

/** Whether a step may run. The reviewing model is only asked where its mistake could be borne. */
export function decide(policy: ApprovalPolicy, risk: Risk, circumstances: Circumstances): Decision {
  const { words, isHostWanted, isHostChanged } = circumstances;
  if (policy === 'auto') return 'run';
  if (policy === 'always') return 'ask';

  const isSpelt = (text: string) => words.spell(text) || words.holdAddress(text);
  if (risk.level === 'grave' || !risk.mustBeNamed.every(isSpelt)) return 'ask';
  if (risk.startsPrograms && isHostChanged) return 'ask';
  if (risk.level === 'reads') return 'run';
  if (policy === 'auto_review') return 'review';
  const isNamed = (target: string) => words.name(target) || words.holdAddress(target);
  const isWanted = isHostWanted && risk.targets.length > 0 && risk.targets.every(isNamed);
  return risk.level === 'revertible' && isWanted ? 'run' : 'ask';
}

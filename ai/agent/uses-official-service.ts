import { isOfficialBuiltinProfile } from '#ai/settings/builtin-profile.ts';
import type { AgentSettings } from '#contract/ssh/agent.ts';

/** Whether its commands need a fresh token of the account: for the chat, or for the reviews of its steps. */
export function usesOfficialService({
  builtin: { activeProfileId, profiles },
  approvalReviewProfileId,
}: Pick<AgentSettings, 'builtin' | 'approvalReviewProfileId'>): boolean {
  const ids = [activeProfileId, approvalReviewProfileId];
  return profiles.some((profile) => ids.includes(profile.id) && isOfficialBuiltinProfile(profile));
}

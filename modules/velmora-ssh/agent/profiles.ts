/*
 * Picks the service, key and model for the chat and for the approval reviewer from settings read
 * once at the start. Both share the last token for the official service: forChat stores it and
 * reviewer reads it, so forChat has to come first.
 */
import type { AgentProfile, AgentSettings } from '#contract/ssh/agent.ts';
import type { Reviewer } from './approval/review-step.ts';

/** Which service and model a request goes to. */
export interface Profiles {
  /** `token`: a fresh one for the official service, which came with the command. */
  forChat(model: string, token: string | undefined): AgentProfile;
  reviewer(chat: AgentProfile): Reviewer;
}

export function createProfiles(settings: AgentSettings): Profiles {
  const { builtin, approvalReviewProfileId, approvalReviewModel, approvalReviewTimeoutSecs } = settings;
  let officialToken: string | undefined;

  const find = (id: string): AgentProfile | undefined => {
    const profile = builtin.profiles.find((known) => known.id === id);
    // The token goes into a copy, so the profile in the settings keeps its own key.
    return profile && isOfficial(profile) && officialToken ? { ...profile, apiKey: officialToken } : profile;
  };
  return {
    forChat(model, token) {
      officialToken = token ?? officialToken;
      const profile = find(builtin.activeProfileId);
      if (!profile) throw new Error('The profile of the assistant is missing.');
      return { ...profile, model: model.trim() || profile.model };
    },
    reviewer(chat) {
      const own = find(approvalReviewProfileId);
      const access = own ?? chat;
      // Without a profile of its own the reviewer takes the chat's, and a blank review model then
      // means the chat's model.
      return {
        access: { ...access, model: approvalReviewModel.trim() || access.model },
        retries: access.maxRetries,
        timeoutMs: approvalReviewTimeoutSecs * 1000,
      };
    },
  };
}

const isOfficial = ({ id, presetId }: AgentProfile): boolean =>
  id.trim() === 'official' || presetId === 'official';

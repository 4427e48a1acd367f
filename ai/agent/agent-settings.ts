/*
 * Turns AI settings into what an agent is started with, or rejects with an `AppError` for the
 * first thing that is missing. One way in serves a chat with all its profiles, the other tries out
 * a single profile. Both check address, model and key in that order, and both copy profiles
 * through `agentProfile`. An official profile's key is the account's access token; any other
 * profile brings its own.
 */
import { type AISettings, getActiveBuiltinProfile } from '#ai/settings/ai-settings.ts';
import {
  AI_DEFAULT_USER_AGENT,
  type BuiltinProfile,
  isOfficialBuiltinProfile,
} from '#ai/settings/builtin-profile.ts';
import { getBuiltinPreset } from '#ai/settings/provider-presets.ts';
import type { AgentProfile, AgentSettings } from '#contract/ssh/agent.ts';
import { getOfficialAccessToken } from '#core/account/official-account-service.ts';
import { AppError } from '#core/errors/app-error.ts';

/** What the agent of a chat runs with. Rejects with what the user has to set up first. */
export async function agentSettings(settings: AISettings): Promise<AgentSettings> {
  if (!settings.enabled || !settings.disclaimerAccepted) throw new AppError('errors:ai.enableRequired');
  const active = getActiveBuiltinProfile(settings);
  if (!active.baseUrl.trim()) throw new AppError('errors:ai.apiUrlRequired');
  if (!active.model.trim()) throw new AppError('errors:ai.modelRequired');
  // Asked for only once the rest is in order. If the token can't be had, the whole call rejects:
  // the chat can't run without its active profile.
  const activeKey = await keyOf(active);
  // An empty key is fine where the preset asks for none.
  if (!activeKey && needsKey(active)) throw new AppError('errors:ai.apiKeyRequired');

  const { approvalReviewProfileId } = settings;
  const profiles = await Promise.all(
    settings.builtin.profiles.map(async (profile) => {
      // Compared by identity, so the key found above is used again only if `active` is the very
      // object in this list. A copy would go on to the branches below.
      if (profile === active) return agentProfile(profile, activeKey);
      if (!isOfficialBuiltinProfile(profile)) return agentProfile(profile, profile.apiKey.trim());
      const isReviewer = profile.id === approvalReviewProfileId;
      // Of the official profiles that aren't active, only the reviewer gets a token. If that
      // fails, the key stays empty and the chat starts all the same.
      return agentProfile(profile, isReviewer ? await getOfficialAccessToken().catch(() => '') : '');
    }),
  );
  return {
    builtin: { activeProfileId: active.id, profiles },
    maxIterations: settings.maxIterations,
    confirmMode: settings.confirmMode,
    approvalReviewProfileId,
    approvalReviewModel: settings.approvalReviewModel,
    approvalReviewTimeoutSecs: settings.approvalReviewTimeoutSecs,
    commandTimeoutSecs: settings.commandTimeoutSecs,
    customSystemPrompt: settings.customSystemPrompt,
  };
}

/** To try one profile out, which need not be saved. */
export async function testSettings(profile: BuiltinProfile, seconds: number): Promise<AgentSettings> {
  if (!profile.baseUrl.trim()) throw new AppError('errors:ai.validationUrl');
  if (!profile.model.trim()) throw new AppError('errors:ai.validationModel');
  const key = await keyOf(profile);
  if (!key && needsKey(profile)) throw new AppError('errors:ai.validationApiKey');
  // Apart from the profile and the time limit, nothing here comes from the user's settings. The
  // only profile is also the active one, and no reviewer is named.
  return {
    builtin: { activeProfileId: profile.id, profiles: [agentProfile(profile, key)] },
    maxIterations: 100,
    confirmMode: 'balanced',
    approvalReviewProfileId: '',
    approvalReviewModel: '',
    approvalReviewTimeoutSecs: 60,
    commandTimeoutSecs: seconds,
    customSystemPrompt: '',
  };
}

const keyOf = async (profile: BuiltinProfile): Promise<string> =>
  isOfficialBuiltinProfile(profile) ? getOfficialAccessToken() : profile.apiKey.trim();

/**
 * The preset decides this, not the profile's address or type.
 */
const needsKey = ({ presetId }: BuiltinProfile): boolean => getBuiltinPreset(presetId).apiKeyRequired;

/** Only the named fields: a stored profile may have others. */
function agentProfile(profile: BuiltinProfile, apiKey: string): AgentProfile {
  const { id, name, presetId, apiType, baseUrl, model, models, customRequestBody } = profile;
  const { contextWindow, maxOutputTokens, maxRetries, userAgent, httpProxy } = profile;
  // A blank user agent, also one of spaces only, gives way to the default.
  return {
    ...{ id, name, presetId, apiType, baseUrl, apiKey, model, models, customRequestBody },
    ...{ contextWindow, maxOutputTokens, maxRetries, httpProxy },
    userAgent: userAgent.trim() || AI_DEFAULT_USER_AGENT,
  };
}

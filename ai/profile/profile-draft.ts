import type { AISettings } from '#ai/settings/ai-settings.ts';
import {
  type BuiltinProfile,
  createBuiltinProfile,
  isOfficialBuiltinProfile,
  normalizeBuiltinProfile,
} from '#ai/settings/builtin-profile.ts';
import { getBuiltinPreset } from '#ai/settings/provider-presets.ts';
import { isPlainRecord } from '#contract/plain-record.ts';
import { AppError } from '#core/errors/app-error.ts';

export const anthropicAddress = 'https://api.anthropic.com';
export const openAIAddress = (): string => getBuiltinPreset('openai').baseUrl;

/** Null for anything but a JSON object. Blank counts as an empty one. */
export function parseCustomRequestBody(text: string): Record<string, unknown> | null {
  if (!text.trim()) return {};
  try {
    const body: unknown = JSON.parse(text);
    return isPlainRecord(body) ? body : null;
  } catch {
    return null;
  }
}

/** The address that was there by itself follows the kind of service. */
export function withAPIType(profile: BuiltinProfile, apiType: BuiltinProfile['apiType']): BuiltinProfile {
  const { baseUrl } = profile;
  const [from, to] =
    apiType === 'anthropic' ? [openAIAddress(), anthropicAddress] : [anthropicAddress, openAIAddress()];
  return { ...profile, apiType, baseUrl: baseUrl === from ? to : baseUrl };
}

/** Only the user knows which of the provider's models he wants. */
export const newProfile = (presetId: string, id: string): BuiltinProfile => ({
  ...createBuiltinProfile(presetId, id),
  model: '',
  models: [],
});

export const needsAPIKey = (profile: BuiltinProfile): boolean =>
  !isOfficialBuiltinProfile(profile) && getBuiltinPreset(profile.presetId).apiKeyRequired;

/** The settings with this profile, in its old place or at the end. Rejects what could never answer. */
export function withProfile(settings: AISettings, draft: BuiltinProfile, isNew: boolean): AISettings {
  const profile = normalizeBuiltinProfile(draft);
  if (!draft.model) throw new AppError('ai:profile.validation.model');
  if (needsAPIKey(profile) && !profile.apiKey.trim()) throw new AppError('ai:profile.validation.apiKey');
  const { builtin } = withReplaced(settings, profile);
  const isKnown = builtin.profiles.includes(profile);
  const profiles = isKnown ? builtin.profiles : [...builtin.profiles, profile];
  const activeProfileId = isNew ? profile.id : builtin.activeProfileId;
  return { ...settings, builtin: { ...builtin, profiles, activeProfileId } };
}

/** The settings with this profile as it is, in the place of the one with its id. */
export function withReplaced(settings: AISettings, profile: BuiltinProfile): AISettings {
  const { builtin } = settings;
  const profiles = builtin.profiles.map((each) => (each.id === profile.id ? profile : each));
  return { ...settings, builtin: { ...builtin, profiles } };
}
